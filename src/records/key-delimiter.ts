/** Joins the values of a composite key. It stands apart from the records, because they load only after the login. */
export const KEY_DELIMITER = '+*+';
