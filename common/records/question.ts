import { Schema } from "effect"
import { MessageID, QuestionID, SessionID } from "#common/records/identifier-schema.ts"

const QuestionOption = Schema.Struct({
  label: Schema.String.annotate({ description: "Display text (1-5 words, concise)" }),
  description: Schema.String.annotate({ description: "Explanation of choice" })
}).annotate({ identifier: "QuestionOption" })

const promptFields = {
  question: Schema.String.annotate({ description: "Complete question" }),
  header: Schema.String.annotate({ description: "Very short label (max 30 chars)" }),
  options: Schema.Array(QuestionOption).annotate({ description: "Available choices" }),
  multiple: Schema.optionalKey(Schema.Boolean.annotate({ description: "Allow selecting multiple choices" }))
}

/** A question as the model writes it. */
export const QuestionPrompt = Schema.Struct(promptFields).annotate({ identifier: "QuestionPrompt" })
export type QuestionPrompt = typeof QuestionPrompt.Type

/** A question as it is shown to the user. */
export const QuestionInfo = Schema.Struct({
  ...promptFields,
  custom: Schema.optionalKey(Schema.Boolean.annotate({ description: "Allow typing a custom answer (default: true)" }))
}).annotate({ identifier: "QuestionInfo" })
export type QuestionInfo = typeof QuestionInfo.Type

export const QuestionTool = Schema.Struct({ messageID: MessageID, callID: Schema.String }).annotate({
  identifier: "QuestionTool"
})
export type QuestionTool = typeof QuestionTool.Type

export const QuestionRequest = Schema.Struct({
  id: QuestionID,
  sessionID: SessionID,
  questions: Schema.Array(QuestionInfo).annotate({ description: "Questions to ask" }),
  tool: Schema.optionalKey(QuestionTool)
}).annotate({ identifier: "QuestionRequest" })
export type QuestionRequest = typeof QuestionRequest.Type

/** The selected labels of one question, or the text that the user has typed. */
export const QuestionAnswer = Schema.Array(Schema.String).annotate({ identifier: "QuestionAnswer" })
export type QuestionAnswer = typeof QuestionAnswer.Type

export const QuestionReply = Schema.Struct({
  answers: Schema.Array(QuestionAnswer).annotate({
    description: "User answers in order of questions (each answer is an array of selected labels)"
  })
}).annotate({ identifier: "QuestionReply" })
