// Tells what a command has overwritten from what a revert has set back: a conversation offers both.

interface Call {
  readonly messageID: string
  readonly callID: string
}

/** A provider may use the id of a call again in its next answer. */
export const setBackIDOf = ({ messageID, callID }: Call) => `${messageID}:${callID}`

/** Returns the message of the command, or undefined for a revert. */
export const callMessageOf = (setBackID: string) => /^([^:]+):/.exec(setBackID)?.[1]
