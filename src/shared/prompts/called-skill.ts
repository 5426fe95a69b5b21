interface NamedSkill {
  id: string;
  name: string;
}

/**
 * The skill that a request calls: by "/name" or "$name", and also by "@id", since several skills may have one name. Null
 * when it calls none; most requests can't, and need no list.
 */
export async function calledSkill(
  text: string,
  list: () => Promise<readonly NamedSkill[]>,
): Promise<{ name: string; args: string } | null> {
  const [, mark, called = ""] = /^([/$@])(\S[\s\S]*)$/.exec(text) ?? [];
  if (called === "") return null;
  // A name may consist of several words, and may begin with another skill's name, so the longest match counts.
  const name = (await list())
    .flatMap((skill) => (mark === "@" ? skill.id : [skill.id, skill.name]))
    .filter((known) => beginsWith(called, known))
    .reduce((longest, known) => (known.length > longest.length ? known : longest), "");
  return name === "" ? null : { name, args: called.slice(name.length).trim() };
}

const beginsWith = (text: string, name: string) =>
  text.slice(0, name.length).toLowerCase() === name.toLowerCase() &&
  /^(?:\s|$)/.test(text.slice(name.length));
