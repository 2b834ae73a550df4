/** The text of the message that stands for a command line of the user's own. The command is the answer's only call. */
export const USER_COMMAND = "The following tool was executed by the user"
