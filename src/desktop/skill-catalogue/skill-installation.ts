/*
 * Puts a skill into its folder, either from a folder that comes with the application or from the
 * bytes of an archive. Both ways differ only in how they fill a staging folder; `install` then
 * checks the manifest and renames the folder into place. An archive's paths are first taken
 * relative to the skill's own folder, then each is checked again before it is written.
 */
import { cpSync, existsSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { dirname, isAbsolute, join, resolve } from "node:path";
import { isBelow } from "../../host/files/path-containment.ts";
import { stagingPlace } from "../../host/files/staging-folder.ts";
import { declaredSkill } from "../../host/skills/metadata/skill-metadata.ts";
import { t } from "../../shared/language/ui-language.ts";
import { readZipFiles, type ZipFile } from "./zip-files.ts";

const MANIFEST = "SKILL.md";

/** Installs the skill in a folder that comes with the application. */
export function installFolder(source: string, destination: string, name: string): void {
  // Checked before anything is created, so a missing bundle gets a message of its own.
  if (!existsSync(join(source, MANIFEST))) {
    throw new Error(
      t("O bundle preconfigurado não está disponível.", "The preconfigured bundle is unavailable."),
    );
  }
  install(destination, name, (staging) => cpSync(source, staging, { recursive: true }));
}

/** Installs the skill in an archive from outside. */
export function installArchive(archive: Buffer, destination: string, name: string): void {
  // Read and checked in full before a staging folder exists.
  const files = skillFiles(readZipFiles(archive));
  install(destination, name, (staging) => {
    for (const file of files) {
      const target = safeTarget(staging, file.name);
      // The archive's folder entries were dropped on reading, so parents are made here.
      mkdirSync(dirname(target), { recursive: true });
      // "wx" refuses a path that already exists, so a second entry of the same name fails instead
      // of replacing the first. The flush puts the data on the disk before the rename makes the
      // skill visible.
      writeFileSync(target, file.data, { flag: "wx", flush: true });
    }
  });
}

/** The skill appears whole, or not at all. */
function install(destination: string, name: string, fill: (staging: string) => void): void {
  const skills = dirname(destination);
  mkdirSync(skills, { recursive: true });
  // Placed beside the destination so that the rename stays within one file system, where it is a
  // single step.
  const staging = stagingPlace(skills, ".install-");
  // Outside the `try`: if this fails, there is nothing of ours to remove.
  mkdirSync(staging, { mode: 0o700 });
  try {
    fill(staging);
    const declared = declaredSkill(readFileSync(join(staging, MANIFEST), "utf8"), name);
    if (declared.name.toLowerCase() !== name.toLowerCase()) {
      throw new Error(
        t(
          "O nome em SKILL.md não corresponde à habilidade.",
          "The name in SKILL.md does not match the skill.",
        ),
      );
    }
    // Comes last, since from here on the skill counts as enabled.
    renameSync(staging, destination);
  } catch (error) {
    rmSync(staging, { recursive: true, force: true });
    throw error;
  }
}

/** The files as they lie in the skill's own folder. */
function skillFiles(files: readonly ZipFile[]): ZipFile[] {
  // Matches the whole last part in any case: "a/skill.md" counts, "my-skill.md" doesn't.
  const manifests = files.filter(({ name }) => /(?:^|\/)skill\.md$/i.test(name));
  const [manifest] = manifests;
  if (!manifest || manifests.length > 1) {
    throw new Error(
      t("O bundle deve conter exatamente um SKILL.md.", "The bundle must contain exactly one SKILL.md."),
    );
  }
  // "letter/SKILL.md" gives "letter/". Without a slash, -1 + 1 gives the empty prefix, which every
  // name has.
  const folder = manifest.name.slice(0, manifest.name.lastIndexOf("/") + 1);
  if (!files.every(({ name }) => name.startsWith(folder))) {
    throw new Error(
      t("Há arquivos fora da pasta da habilidade.", "The bundle contains files outside the skill folder."),
    );
  }
  return files.map(({ name, data }) => ({ name: name.slice(folder.length), data }));
}

/**
 * Drive letters are tested separately, because `isAbsolute` knows them only on Windows. An empty
 * name would resolve to the staging folder itself.
 */
function safeTarget(staging: string, name: string): string {
  if (name === "" || name.includes("\0") || isAbsolute(name) || /^[A-Za-z]:/.test(name)) {
    throw new Error(t("Caminho inválido no bundle.", "Invalid path in skill bundle."));
  }
  // Resolving first settles any "..": "a/../b" stays inside, "../out" doesn't.
  const target = resolve(staging, name);
  if (isBelow(staging, target)) return target;
  throw new Error(
    t("O bundle tentou sair da pasta da habilidade.", "The bundle attempted to escape the skill directory."),
  );
}
