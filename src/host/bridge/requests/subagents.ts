/*
 * Answers the page's requests to list, save, switch, delete, reset and open definitions of
 * subagents. The handlers check raw parameters and pass them to the modules that keep the
 * definitions. Requests about an existing definition go through `shown` before anything is changed
 * or opened, so a stale page gets an error instead of acting on another state.
 */
import { t } from "../../../shared/language/ui-language.ts";
import { SUBAGENT_TOOL_IDS } from "../../../shared/prompts/subagent-names.ts";
import type { Requests } from "../../../shared/protocol/requests.ts";
import type { JsonRecord } from "../../../shared/text/json-values.ts";
import { hostEnvironment } from "../../environment/environment.ts";
import { listSubagentModels, listSubagentModelsUnlessSilent } from "../../models/gateway-models.ts";
import { discoverSubagents, resolveSubagentIdentity } from "../../subagents/definitions/discovery.ts";
import {
  createSubagent,
  deleteSubagent,
  setSubagentEnabled,
  updateSubagent,
} from "../../subagents/definitions/personal-subagents.ts";
import { resetSubagentPreset } from "../../subagents/definitions/preset-overrides.ts";
import { validateSubagentDefinition } from "../../subagents/definitions/validate-definition.ts";
import type { BridgeServices } from "../bridge-services.ts";
import { opaqueRequired, subagentCwd, subagentIdentity } from "../request-params.ts";

/** Requests about the definitions of subagents. Their runs belong to the requests about sessions. */
export function subagentRequests({ agent }: BridgeServices) {
  /** The definition that the page showed; throws when it has changed since. */
  const shown = async (params: JsonRecord) => {
    // The resolved value is dropped: the call matters only because it can reject. Callers go on
    // with the identity that the page sent.
    const identity = subagentIdentity(params.identity);
    await resolveSubagentIdentity(subagentCwd(params.cwd), identity);
    return identity;
  };
  return {
    "subagents/list": async (params: JsonRecord) => {
      // A failure to list models leaves that list empty, so the definitions still appear. A
      // failure of the discovery rejects the whole request.
      const [discovery, models] = await Promise.all([
        discoverSubagents(subagentCwd(params.cwd)),
        listSubagentModelsUnlessSilent().catch(() => []),
      ]);
      const sessionId =
        params.sessionId === undefined ? undefined : opaqueRequired(params.sessionId, "sessionId");
      // The set joins both sources, so a tool named in both is offered once.
      const known = new Set([...SUBAGENT_TOOL_IDS, ...agent.subagentTools(sessionId)]);
      const tools = [...known].filter((id) => id !== "task" && !id.startsWith("subagent_"));
      return { discovery, models, tools: tools.map((id) => ({ id })) };
    },
    "subagents/save": async (params: JsonRecord) => {
      const identity = params.identity === undefined ? undefined : await shown(params);
      const definition = validateSubagentDefinition(params.definition);
      // The first validation needs no list of models, so a malformed definition fails before that
      // list is fetched. With "inherit" there is no model to look up, and saving works even when
      // the list can't be had.
      if (definition.model !== "inherit") {
        validateSubagentDefinition(definition, { models: await listSubagentModels() });
      }
      return {
        agent: await (identity ? updateSubagent(identity, definition) : createSubagent(definition)),
      };
    },
    "subagents/setEnabled": async (params: JsonRecord) => {
      const { enabled } = params;
      // A string such as "false" would count as true further on, so only real booleans pass.
      if (typeof enabled !== "boolean") {
        throw new Error(t("Estado do agente inválido.", "Invalid agent state."));
      }
      return { agent: await setSubagentEnabled(await shown(params), enabled) };
    },
    "subagents/delete": async (params: JsonRecord) => {
      await deleteSubagent(await shown(params));
      return {};
    },
    "subagents/reset": async (params: JsonRecord) => ({
      agent: await resetSubagentPreset(await shown(params)),
    }),
    "subagents/openFile": async (params: JsonRecord) => {
      const { source } = await shown(params);
      if (source.scope === "preset") {
        throw new Error(
          t(
            "Agentes preconfigurados não têm arquivo editável.",
            "Bundled agents do not have an editable file.",
          ),
        );
      }
      await hostEnvironment().openFile(source.path);
      return {};
    },
  } satisfies Requests;
}
