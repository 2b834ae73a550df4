/** The id of a row, for the `aria-activedescendant` of the field that keeps the focus: screen readers then say the row. */
export const optionID = (listID: string, key: string | undefined) =>
  key && `${listID}-${encodeURIComponent(key.toWellFormed())}`
