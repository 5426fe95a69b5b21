/*
 * Decides whether a text can name a branch or its starting point, and makes up a free name when
 * needed. Plain text rules come first and give a precise message; git is asked only about names
 * that pass them, and then about branches that would clash. The checks trim for themselves but
 * hand no name back, so a caller must trim before giving the text to git. A name that is already
 * taken still passes, as switching needs.
 */
import { randomBytes } from "node:crypto";
import { basename, resolve } from "node:path";
import { brandId, shortName } from "../../shared/brand/brand-record.ts";
import { t } from "../../shared/language/ui-language.ts";
import { slugify } from "../../shared/text/slug.ts";
import { failure } from "./command/git-failure.ts";
import { runGit } from "./command/run-git.ts";

const MAX_LENGTH = 200;
const MAX_FOLDER_LENGTH = 60;
const GENERATED_NAME_ATTEMPTS = 8;
const FORBIDDEN = /[~^:?*[\]\\ \u0000-\u001f\u007f]/;

/** The message for the first rule that a branch name breaks, or null. */
export function branchNameProblem(raw: string): string | null {
  const name = raw.trim();
  if (name === "") return t("Informe um nome para a branch.", "Enter a branch name.");
  if (name.length > MAX_LENGTH) return t("O nome é longo demais.", "The branch name is too long.");
  // Git would read such a name as an option, since the commands below put it among their arguments
  // without a separator.
  if (name.startsWith("-")) {
    return t("O nome não pode começar com hífen.", "The branch name can't start with a hyphen.");
  }
  if (name.startsWith("/") || name.endsWith("/")) {
    return t(
      "O nome não pode começar nem terminar com barra.",
      "The branch name can't start or end with a slash.",
    );
  }
  if (name.endsWith(".")) {
    return t("O nome não pode terminar com ponto.", "The branch name can't end with a period.");
  }
  // Looks only at the end of the whole name: “a.lock/b” gets past here and is left to git.
  if (name.endsWith(".lock")) {
    return t("O nome não pode terminar com “.lock”.", "The branch name can't end with “.lock”.");
  }
  if (name.includes("..") || name.includes("//")) {
    return t("O nome não pode conter “..” nem “//”.", "The branch name can't contain “..” or “//”.");
  }
  // Must be refused before git sees it: `check-ref-format --branch` turns “@{-1}” into the branch
  // that was checked out before.
  if (name.includes("@{")) return t("O nome não pode conter “@{”.", "The branch name can't contain “@{”.");
  if (name === "@") return t("“@” não é um nome de branch válido.", "“@” isn't a valid branch name.");
  if (FORBIDDEN.test(name)) {
    return t(
      "O nome não pode conter espaços nem os caracteres ~ ^ : ? * [ ] \\.",
      "The branch name can't contain spaces or the characters ~ ^ : ? * [ ] \\.",
    );
  }
  if (name.split("/").some((part) => part.startsWith("."))) {
    return t(
      "Nenhuma parte do nome pode começar com ponto.",
      "No part of the branch name can start with a period.",
    );
  }
  return null;
}

type BranchCheck = { ok: true } | { ok: false; reason: string };

/** Checks our own rules, then git's. */
export async function validateBranch(dir: string, raw: string): Promise<BranchCheck> {
  const problem = branchNameProblem(raw);
  if (problem !== null) return { ok: false, reason: problem };
  const name = raw.trim();
  const accepted = await runGit(["check-ref-format", "--branch", name], dir);
  const other = accepted.ok && (await branchInTheWay(dir, name));
  if (other) {
    return {
      ok: false,
      reason: t(
        `Já existe a branch “${other}”, e o git não aceita “${name}” ao lado dela.`,
        `There is a branch “${other}”, and Git doesn't accept “${name}” beside it.`,
      ),
    };
  }
  if (accepted.ok) return { ok: true };
  return {
    ok: false,
    reason: t(
      `O git não aceita “${name}” como nome de branch.`,
      `Git doesn't accept “${name}” as a branch name.`,
    ),
  };
}

/** Where there is a branch "a", git can't make "a/b", nor the other way round. */
async function branchInTheWay(dir: string, name: string): Promise<string | undefined> {
  // A clash in either direction shares the first part: for “feat/x/y” git lists “feat” and what is
  // below it, but not “feature”.
  const beginning = `refs/heads/${name.replace(/\/.*/, "")}`;
  const { stdout } = await runGit(["for-each-ref", "--format=%(refname:lstrip=2)", beginning], dir);
  // The added slash keeps “a” from clashing with “ab”, and a name from clashing with itself.
  return stdout
    .split("\n")
    .find((other) => other && (name.startsWith(`${other}/`) || other.startsWith(`${name}/`)));
}

/** Like `branchNameProblem`, but the base may be empty: the branch then starts at HEAD. */
export function baseNameProblem(raw: string): string | null {
  return raw.trim() === "" ? null : branchNameProblem(raw);
}

/** Throws when the name is not valid for a branch. */
export async function assertValid(name: string, dir: string): Promise<void> {
  // `validateBranch` takes the folder first and this function takes it last; both are strings, so
  // the compiler doesn't notice a swap.
  const check = await validateBranch(dir, name);
  if (check.ok) return;
  throw failure(
    t("Nome de branch inválido.", "Invalid branch name."),
    check.reason,
    t(
      "Use letras, números, ponto, hífen, sublinhado ou barra — por exemplo “feat/ajuste-login”.",
      "Use letters, numbers, periods, hyphens, underscores, or slashes — for example “feat/login-fix”.",
    ),
  );
}

/** Throws when a branch can't start there; `action` says in the message what has failed. */
export function assertValidBase(raw: string, action: string): void {
  // Only the text is judged: “HEAD~1” fails for its “~”, while a branch that doesn't exist passes
  // and fails later in git.
  const reason = baseNameProblem(raw);
  if (reason === null) return;
  const base = raw.trim();
  // The reason follows a colon in the middle of a sentence.
  const problem = reason.toLowerCase();
  throw failure(
    action,
    t(
      `“${base}” não é um ponto de partida válido: ${problem}`,
      `“${base}” isn't a valid starting point: ${problem}`,
    ),
    t("Escolha uma branch existente do repositório.", "Choose an existing branch in the repository."),
  );
}

export async function branchExists(dir: string, raw: string): Promise<boolean> {
  if (branchNameProblem(raw) !== null) return false;
  // `--verify` asks for exactly this ref instead of matching the ends of names. A failure of git
  // counts as no such branch.
  return (await runGit(["show-ref", "--verify", "--quiet", `refs/heads/${raw.trim()}`], dir)).ok;
}

/** A free name with the product, the folder and the time. */
export async function generatedBranchName(dir: string): Promise<string> {
  const prefix = slugify(shortName().toLowerCase()) || slugify(brandId()) || "agent";
  const now = new Date();
  // Local time, so 9:05 gives “0905”.
  const time = [now.getHours(), now.getMinutes()].map((part) => String(part).padStart(2, "0")).join("");
  // Removes characters from the folder's name that the rules above forbid.
  const folder = sanitize(basename(resolve(dir)).replace(/\.{2,}/g, ".")).slice(0, MAX_FOLDER_LENGTH);
  const stem = `${prefix}/${folder}-${time}`;
  // Two random bytes give 65,536 endings. Each try asks git, so their number is limited; after
  // eight taken names the time in milliseconds becomes the ending, without another look at git.
  for (let attempt = 0; attempt < GENERATED_NAME_ATTEMPTS; attempt++) {
    const candidate = `${stem}-${randomBytes(2).toString("hex")}`;
    if (!(await branchExists(dir, candidate))) return candidate;
  }
  return `${stem}-${Date.now().toString(36)}`;
}

/** Makes the text valid as a part of a branch's or folder's name. */
export function sanitize(text: string): string {
  // Slug form may leave nothing of a text, and an empty folder part would make a name such as
  // “agent/-0905”.
  return slugify(text) || "worktree";
}
