/** A text as it stands between the single quotes of a query. */
export const inLiteral = (text: string) => text.replaceAll("'", "''");

/** A text as a value of a query. */
export const textLiteral = (text: string) => `'${inLiteral(text)}'`;
