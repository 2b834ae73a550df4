/** The origin of every transaction that this page makes on a shared text. */
export const EDIT_ORIGIN = "codemirror"
