/** A file that can't be taken in, with the reason in words for the user. */
export class ParseFailure extends Error {}
