/** As one word of a PowerShell script. There the quotation marks of printed text end a word as well. */
export const powerShellText = (text: string): string => `'${text.replace(/['\u2018-\u201b]/g, "$&$&")}'`;
