/** Part of the error message when the databases lie on a drive without file locks, as some network drives are. */
export const NO_FILE_LOCKS = "the drive doesn't support file locks"
