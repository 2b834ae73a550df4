// Why a call of a tool has failed, in terms that the user understands. The message of the error is for the model.

/** The pages have a text for each. They are stored with the calls, so don't rename any. */
export const TOOL_FAILURE_REASONS = [
  "aborted",
  "rejected",
  /** Rejected, with a message that says what to do instead. */
  "corrected",
  "dismissed",
  "forbidden",
  /** The model has called the tool in a wrong way. */
  "invalid",

  "notFound",
  "noFolder",
  "exists",
  "noAccess",
  /** Another program keeps the file locked, or writes to it all the time. */
  "inUse",
  "diskFull",

  "noMatch",
  "ambiguous",
  "unchanged",
  /** The file was changed since the model has read it. */
  "changed",
  /** The model has not read all that it would overwrite. */
  "unread",
  /** The file's encoding lacks a character, or is uncertain. */
  "encoding",

  "binary",
  "scan",
  "noText",
  "locked",
  "damaged",
  /** The hidden file beside a document that is open. */
  "lockFile",
  "legacy",
  "unreadable",
  "tooLarge",

  /** There was no connection. */
  "network",
  /** The website or service has answered with an error. */
  "request",
  /** The website refuses programs. */
  "needsBrowser",
  "timeout",
  "signedOut",
  "notSetUp",
  "notConnected",
  "noSkill",
  "noAgent",
  "subagent",
  "notStarted",
  /** Whatever has no reason of its own, such as the errors of other people's tools. */
  "failed"
] as const
export type ToolFailureReason = (typeof TOOL_FAILURE_REASONS)[number]

/** Makes an error for the tools of the plugin. Those of the server have errors of their own. */
export const toolFailure = (reason: ToolFailureReason, message: string) => Object.assign(new Error(message), { reason })

export const isToolFailureReason = (value: unknown): value is ToolFailureReason =>
  (TOOL_FAILURE_REASONS as readonly unknown[]).includes(value)
