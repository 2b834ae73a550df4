import { expect, test } from "vitest"
import english from "#common/native/en.ts"
import { messageText, translateMessage } from "#common/native/message-text.ts"
import chinese from "#common/native/zh.ts"

const inEnglish = (said: string) =>
  translateMessage(said, (key, values) => english[key].replace(/{{(\w+)}}/g, (_, name: string) => String(values[name])))

test.each([
  [
    messageText("cloud.missingFiles", { files: "第二章" }),
    /^The sources refer to files that were not found.*: 第二章$/
  ],
  [
    `${messageText("cloud.refused", { status: 409 })}：${messageText("local.onlyCase", { path: "Main.tex", other: "main.tex" })}`,
    "The service refused the request (HTTP 409): Main.tex differs from main.tex only in upper and lower case"
  ],
  [
    messageText("cloud.latexUnconfirmed", { reason: messageText("cloud.refused", { status: 504 }) }),
    /^The LaTeX project may or may not have been created \(The service refused the request \(HTTP 504\)\)\. /
  ],
  [
    messageText("approval.betterRefused", { reason: messageText("approval.changed") }),
    /^The content changed during the review\. .* \(better refused/
  ],
  ["模型说：文件不存在", "模型说：文件不存在"],
  ["这会删除样地数据", "这会删除样地数据"]
])("%j is translated as far as it is a message of the program", (said, expected) =>
  expect(inEnglish(said)).toEqual(expected instanceof RegExp ? expect.stringMatching(expected) : expected)
)

test("each message is recognised, whatever its values are", () => {
  const messages = Object.entries(chinese).filter(([key]) => /^desktop\.(local|cloud|approval)\./.test(key))
  const recognised = messages.map(([, text]) => translateMessage(text.replace(/{{\w+}}/g, "x"), (key) => key))
  expect(recognised).toEqual(messages.map(([key]) => key))
})
