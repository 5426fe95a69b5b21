/*
 * Answers the window's requests to list, enable, disable, locate and open skills. Nothing is
 * remembered between requests: what is enabled is read from the disk each time, and the gateway is
 * connected to only for the list and for installing a skill of the account. Names are compared
 * without regard to case throughout, and a name from a request must pass `SKILL_NAME` before it
 * becomes part of a path in the skills folder. The installation itself is left to `installFolder`
 * and `installArchive`.
 */
import { existsSync } from "node:fs";
import { join } from "node:path";
import type { Subsystem } from "../../host/bridge/subsystem.ts";
import { defaultAuthorizationUrl } from "../../host/gateway/authorization-page.ts";
import { installedSkills } from "../../host/skills/discovery.ts";
import { SKILL_NAME } from "../../host/skills/skill.ts";
import { skillDirectories } from "../../host/skills/skill-list.ts";
import { PRECONFIGURED_SKILLS, skillsDirectory } from "../../host/skills/skill-places.ts";
import { brand } from "../../shared/brand/brand-record.ts";
import { t } from "../../shared/language/ui-language.ts";
import type { Requests } from "../../shared/protocol/requests.ts";
import type { SkillCatalogItem } from "../../shared/skills/skill-requests.ts";
import { asArray, asString, type JsonRecord, str } from "../../shared/text/json-values.ts";
import type { Shell } from "../../shell/contract.ts";
import { openInBrowser } from "../host-environment.ts";
import { type GatewaySkills, gatewaySkills } from "./gateway-skills.ts";
import { installArchive, installFolder } from "./skill-installation.ts";

/** Of each kind. A gateway can name any number, and the window stands still until all are drawn. */
const MOST_OFFERED = 1000;

/**
 * Lowers the name first, so "PDF" is found as "pdf".
 */
const isPreconfigured = (name: string) => PRECONFIGURED_SKILLS.includes(name.toLowerCase());

/** The skills that a person switches on and off: what comes with the application, and what the account keeps. */
export function skillCatalogue(
  shell: Shell,
  connect: () => Promise<GatewaySkills> = gatewaySkills,
): Subsystem {
  const requests = {
    "app/skills/catalog": async () => ({ skills: await catalogue(await connect()) }),
    "app/skills/enable": async (params: JsonRecord) => {
      const shipped = join(shell.folders.resources, "skills");
      // Anything but the exact word "preconfigured" counts as "custom", and then needs an id.
      const source = params.source === "preconfigured" ? "preconfigured" : "custom";
      await enableSkill({ name: str(params.name).trim(), id: str(params.id), source }, shipped, connect);
      return {};
    },
    "app/skills/disable": async (params: JsonRecord) => {
      // Throws for an invalid name, so a request such as "../x" never reaches the trash.
      const folder = skillFolder(str(params.name));
      // A missing folder is no error: the skill is already off.
      if (existsSync(folder)) await shell.system.trash(folder);
      return {};
    },
    "app/skills/documents": async (params: JsonRecord) => {
      const named = (asArray(params.kinds) ?? []).map((kind) => str(kind).toLowerCase());
      // Duplicates go after lowering: "pdf", "PDF" and "txt" leave just "pdf".
      const kinds = [...new Set(named)].filter(isPreconfigured);
      const folders = await skillDirectories(asString(params.cwd) ?? undefined, kinds);
      // Every kind that remains gets an entry, with null where no folder was found for it.
      return { skills: kinds.map((name) => ({ name, directory: folders.get(name) ?? null })) };
    },
    "app/skills/openFolder": async (params: JsonRecord) => {
      const folder = skillFolder(str(params.name));
      if (!existsSync(folder)) {
        throw new Error(t("A pasta da habilidade não existe.", "The skill folder does not exist."));
      }
      // A failure comes back as text rather than as an exception, so it is thrown here.
      const problem = await shell.system.openPath(folder);
      if (problem) throw new Error(problem);
      return {};
    },
    "app/skills/openPlatform": async () => {
      // The account's web pages are on the site where people sign in.
      const platform = new URL("/skills", defaultAuthorizationUrl() || brand().gateway.url);
      // "/skills" replaces the whole path of the base address, whatever page that points to.
      await openInBrowser(shell, platform.href);
      return {};
    },
  } satisfies Requests;
  return { requests };
}

/**
 * Merges three sources into one list without double names: preconfigured, then the account's, then
 * those found only on this computer. If one source fails, the whole list does.
 */
async function catalogue(gateway: GatewaySkills): Promise<SkillCatalogItem[]> {
  const [offered, preconfigured, installed] = await Promise.all([
    gateway.custom(),
    gateway.preconfigured(),
    installedSkills(),
  ]);
  // Filtered before it is cut, so names that can't be offered don't use up the limit.
  const custom = offered
    .filter(({ name }) => SKILL_NAME.test(name) && !isPreconfigured(name))
    .slice(0, MOST_OFFERED);
  const keyOf = ({ name }: { name: string }) => name.toLowerCase();
  // Names the application ships were filtered out of `custom`, so this can only hide preconfigured
  // skills that it doesn't ship.
  const ownNames = new Set(custom.map(keyOf));
  const enabledNames = new Set(installed.map(keyOf));
  // A preconfigured skill that the gateway names but the application doesn't ship is listed with
  // `installable` false.
  const items: SkillCatalogItem[] = [
    ...preconfigured
      .slice(0, MOST_OFFERED)
      .filter((skill) => !ownNames.has(keyOf(skill)))
      .map(({ name, description }) => ({
        ...{ name, description, source: "preconfigured" as const },
        ...{ enabled: enabledNames.has(name.toLowerCase()), installable: isPreconfigured(name) },
      })),
    ...custom.map(({ id, name, description }) => ({
      ...{ id, name, description, source: "custom" as const },
      ...{ enabled: enabledNames.has(name.toLowerCase()), installable: true },
    })),
  ];
  const listed = new Set(items.map(keyOf));
  // An installed skill that is offered as well already stands above as enabled. The rest can't be
  // installed from anywhere, only switched off.
  const local = installed.filter((skill) => !listed.has(keyOf(skill)));
  return [
    ...items,
    ...local.map(({ name, description }) => ({
      ...{ name, description, source: "local" as const, enabled: true, installable: false },
    })),
  ];
}

/**
 * Checks run from cheap to costly: the name, the folder and the id first, then the gateway, and
 * the download last.
 */
async function enableSkill(
  { name, id, source }: { name: string; id: string; source: "preconfigured" | "custom" },
  shipped: string,
  connect: () => Promise<GatewaySkills>,
): Promise<void> {
  if (!SKILL_NAME.test(name)) {
    throw new Error(t("Nome de habilidade inválido ou reservado.", "Invalid or reserved skill name."));
  }
  // The list leaves such skills out, but a request can still name one.
  if (source === "custom" && isPreconfigured(name)) {
    throw new Error(
      t(
        "Este nome é reservado para uma habilidade preconfigurada.",
        "This name is reserved for a preconfigured skill.",
      ),
    );
  }
  const destination = skillFolder(name);
  if (existsSync(destination)) {
    throw new Error(t("Esta habilidade já está ativada.", "This skill is already enabled."));
  }
  if (source === "preconfigured") {
    if (!isPreconfigured(name)) {
      throw new Error(
        t(
          "Esta habilidade preconfigurada ainda não está incluída nesta versão.",
          "This preconfigured skill is not bundled with this version yet.",
        ),
      );
    }
    // Shipped folders have lower-case names, while the destination keeps the case asked for: "PDF"
    // goes from "pdf" to "PDF".
    installFolder(join(shipped, name.toLowerCase()), destination, name);
    return;
  }
  if (id === "") {
    throw new Error(t("Identificador da habilidade ausente.", "Missing skill identifier."));
  }
  const gateway = await connect();
  // Name and id arrive separately in the request. Comparing them here keeps one skill from being
  // installed under another's name, and spares the download.
  if ((await gateway.nameOf(id)).toLowerCase() !== name.toLowerCase()) {
    throw new Error(
      t(
        "A habilidade remota não corresponde ao nome solicitado.",
        "The remote skill does not match the requested name.",
      ),
    );
  }
  // The archive is complete in memory before anything is written.
  installArchive(await gateway.bundle(id), destination, name);
}

function skillFolder(name: string): string {
  if (SKILL_NAME.test(name)) return join(skillsDirectory(), name);
  throw new Error(t("Nome de habilidade inválido.", "Invalid skill name."));
}
