/** A text as it stands between the single quotes of a query. */
export const inLiteral = (text: string) => text.replaceAll("'", "''");

/** A value as a text of a query; nothing is the empty text. */
export const textLiteral = (value: unknown) => `'${inLiteral(String(value ?? ''))}'`;
