import { CLOUD_FOLDER, isElsewhere } from "../../../../shared/places/place.ts";
import { agentMentionCandidates } from "../../../../shared/prompts/agent-mentions.ts";
import { searchKey } from "../../../../shared/text/search-key.ts";
import type { Host } from "../../../host/bridge.ts";
import { shellCopy } from "../../../language.ts";
import type { Session } from "../../../store/session/session.ts";
import { folderName } from "../../../words/folders.ts";
import { subagentRole } from "../../../words/subagent-roles.ts";
import { agoText } from "../../../words/times.ts";
import type { Suggestion, Trigger } from "./completion.ts";
import { texts } from "./texts.ts";

const MOST = 8;

/** Suggestions for the word before the caret; empty when the host can't answer. */
export async function suggestionsFor(host: Host, session: Session, trigger: Trigger): Promise<Suggestion[]> {
  const folder = session.folder.peek();
  const { kind, query } = trigger;
  // Agents on other machines can't read conversations of this one.
  if (kind === "session") return isElsewhere(folder) ? [] : sessionSuggestions(host, session, query);
  if (kind === "skill") return skillSuggestions(host, folder, query);
  // The folder of a session without a project is only created at its start, and files in the cloud are only known to
  // the agent there.
  if (folder === "" || folder === CLOUD_FOLDER) return [];
  const [agents, files] = await Promise.all([
    agentSuggestions(host, folder, query).catch(() => []),
    host
      .request("workspace/searchFiles", { query, cwd: folder, limit: MOST })
      // A remote host may answer with more.
      .then(({ files }) => files.slice(0, MOST)),
  ]);
  return [...agents, ...files.flatMap(({ relative }) => fileSuggestion(relative))]
    .toSorted(beginningFirst(query, ({ label }) => label))
    .slice(0, MOST);
}

/** Puts those first whose name begins with what was typed: Enter takes the first one. */
function beginningFirst<T>(query: string, nameOf: (one: T) => string): (a: T, b: T) => number {
  const wanted = searchKey(query);
  const isFurther = (one: T) => Number(!searchKey(nameOf(one)).startsWith(wanted));
  return (a, b) => isFurther(a) - isFurther(b);
}

/**
 * A file's name may contain something that would call a subagent: then it is written in another form, or not offered.
 */
function fileSuggestion(path: string): Suggestion[] {
  const callsNobody = (text: string) => agentMentionCandidates(text).length === 0;
  const quoted = (text: string) => (/\s/.test(text) ? `@"${text}"` : `@${text}`);
  const insert = [quoted(path), quoted(`./${path}`)].find(callsNobody);
  const start = path.search(/[^/\\]+[/\\]?$/);
  const detail = path.slice(0, Math.max(0, start - 1));
  return insert === undefined ? [] : [{ insert, label: path.slice(start), detail }];
}

async function agentSuggestions(host: Host, folder: string, query: string): Promise<Suggestion[]> {
  const { discovery } = await host.request("subagents/list", { cwd: folder });
  return discovery.resolved
    .filter(({ name, enabled }) => enabled && name.includes(query.toLowerCase().replace(/^agent:/, "")))
    .slice(0, 3)
    .map((agent) => ({
      insert: `@agent:${agent.name}`,
      label: agent.name,
      detail: subagentRole(agent) || texts.subagent(),
    }));
}

async function sessionSuggestions(host: Host, session: Session, query: string): Promise<Suggestion[]> {
  const sessionId = session.id.peek();
  const cwd = session.folder.peek();
  const { sessions } = await host.request("sessions/contextCandidates", {
    query,
    ...(sessionId ? { sessionId } : cwd ? { cwd } : {}),
  });
  return sessions.slice(0, MOST).map(({ id, title, cwd: folder, updatedAt }) => ({
    insert: `#${title}`,
    label: title,
    // Runs of the same schedule only differ in this.
    detail: shellCopy.sessionLine(folderName(folder), agoText(updatedAt, Date.now())),
    reference: { id, title },
  }));
}

async function skillSuggestions(host: Host, folder: string, query: string): Promise<Suggestion[]> {
  const { skills } = await host.request("skills/list", { cwd: folder });
  const wanted = searchKey(query);
  const found = skills.filter(({ name, displayName }) =>
    searchKey(`${name} ${displayName}`).includes(wanted),
  );
  // If a plugin's skill also has a short name, only that is listed.
  const short = new Set(found.map(({ name, locationLabel }) => `${locationLabel} ${name}`));
  return found
    .filter(
      ({ name, locationLabel }) =>
        !short.has(`${locationLabel} ${name.replace(/^.*:/, "")}`) || !name.includes(":"),
    )
    .toSorted(beginningFirst(query, ({ name }) => name))
    .slice(0, MOST)
    .map(({ id, name, description, locationLabel }) => {
      const isShared = skills.some(
        (other) => other.id !== id && other.name.toLowerCase() === name.toLowerCase(),
      );
      // Several skills have this name, so the id is inserted.
      return isShared
        ? {
            insert: `@${id}`,
            label: name,
            detail: `${locationLabel.replace(/^(?:plugin|root):/, "")} · ${description}`,
          }
        : { insert: `/${name}`, label: name, detail: description };
    });
}
