/** Quotes a text for a PowerShell script, where typographic quotation marks also end a string. */
export const powerShellText = (text: string): string => `'${text.replace(/['\u2018-\u201b]/g, "$&$&")}'`;
