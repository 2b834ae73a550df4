import { assert, it } from "@effect/vitest"
import { Effect, Layer } from "effect"
import { Question } from "#server/tool/question/question.ts"
import { QuestionAskTool } from "#server/tool/question/tool.ts"
import { callTool, folderWith } from "#test/tool.ts"

it.live("tells the model which answer belongs to which question", () =>
  Effect.gen(function* () {
    const answers = [["A", "B"], []]
    const requests: unknown[] = []
    const user = Layer.mock(Question, { ask: (input) => Effect.sync(() => (requests.push(input), answers)) })
    const questions = ["Which?", "Why?"].map((question) => ({ question, header: "", options: [] }))
    const tool = Effect.provide(QuestionAskTool, user)
    const result = yield* callTool(tool, { questions }, { directory: folderWith() })
    assert.deepInclude(result, {
      title: "Asked 2 questions",
      output: `User has answered your questions: "Which?"="A, B", "Why?"="Unanswered". You can now continue with the user's answers in mind.`
    })
    assert.deepInclude(result.metadata, { answers })
    assert.deepEqual(requests, [{ sessionID: "ses_1", questions, tool: { messageID: "msg_1", callID: "call_1" } }])
  })
)
