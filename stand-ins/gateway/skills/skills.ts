/*
 * Serves the skill endpoints of a practice gateway from fixed data: a list, one skill's record,
 * its files as a zip archive, and a plain page. skillRoutes puts the base path before the API
 * routes and builds their answers from the constants here, so no request changes what a later one
 * gets. The page alone has a fixed path and needs no credential.
 */
import type { Routes } from "../route.ts";
import { zipArchive } from "./zip-archive.ts";

/** Skills that are available to every account. */
const PRECONFIGURED = [
  { name: "pdf", description: "Read, join, split and fill in PDF files" },
  { name: "docx", description: "Write and revise text documents" },
  { name: "pptx", description: "Build presentations from an outline" },
  { name: "xlsx", description: "Build spreadsheets with formulas and charts" },
];

/**
 * Its id is part of two route paths, and its name and description are also written into the front
 * matter of SKILL.md.
 */
const letter = {
  id: "skill-business-letter",
  object: "skill",
  created_at: 1_700_000_000,
  default_version: "1",
  latest_version: "1",
  name: "business-letter",
  description: "Write letters in the tone of the company",
};

/**
 * zipArchive compresses by position: SKILL.md at index 0 is deflated, template.md at index 1 is
 * stored as it is.
 */
const LETTER_FILES = [
  {
    name: "business-letter/SKILL.md",
    text: `---
name: ${letter.name}
description: ${letter.description}
---

# Business letter

Ask whom the letter is for and what should happen after it was read. Say that in the first sentence. Then follow
\`template.md\` and keep to one page.
`,
  },
  { name: "business-letter/template.md", text: "Dear NAME,\n\nREQUEST\n\nREASON\n\nKind regards\n" },
];

/** The account's skills and the preconfigured ones. */
export function skillRoutes(base: string): Routes {
  // The preconfigured skills have no id, so their list gets null for first_id and last_id.
  const list = (data: readonly { id?: string; name: string }[]) => ({
    ...{ object: "list", data, has_more: false },
    ...{ first_id: data[0]?.id ?? null, last_id: data.at(-1)?.id ?? null },
  });
  return {
    [`GET ${base}/skills`]: { credential: "account", answer: () => ({ json: list([letter]) }) },
    [`GET ${base}/skills/preconfigured`]: {
      credential: "account",
      answer: () => ({
        json: list(PRECONFIGURED.map((skill) => ({ object: "preconfigured_skill", ...skill }))),
      }),
    },
    [`GET ${base}/skills/${letter.id}`]: { credential: "account", answer: () => ({ json: letter }) },
    [`GET ${base}/skills/${letter.id}/content`]: {
      credential: "account",
      answer: () => ({
        headers: { "content-type": "application/zip" },
        bytes: zipArchive(LETTER_FILES),
      }),
    },
    "GET /skills": {
      credential: "none",
      answer: () => ({
        html: "<!doctype html><title>Skills</title><p>A real account makes its skills here. This is the practice gateway.</p>",
      }),
    },
  };
}
