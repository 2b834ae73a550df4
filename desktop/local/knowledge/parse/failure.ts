/** The file can't be parsed. The message is shown to the user. */
export class ParseFailure extends Error {}
