// A whole turn without any account: the real server, a scripted model, and every word as it comes.

import { readFileSync } from "node:fs"
import { join } from "node:path"
import { stdout } from "node:process"
import { Effect } from "effect"
import { startServer } from "./server.ts"
import { startModel } from "./stand-in/model.ts"

const question = "请把 观察.txt 整理成一个表格，写进 观察.md。"
const notes = "3月2日 苍鹭 4只\n3月9日 苍鹭 7只\n3月9日 白鹭 2只\n"
const table = `| 日期 | 鸟 | 只数 |
| --- | --- | --- |
| 3月2日 | 苍鹭 | 4 |
| 3月9日 | 苍鹭 | 7 |
| 3月9日 | 白鹭 | 2 |
`

/** As fast as somebody reads along. */
const slowly = (text: string) => [...text].flatMap((character) => [character, { wait: 30 }])

const demo = Effect.gen(function* () {
  const model = yield* startModel
  const server = yield* startServer({ model: model.url, files: { "观察.txt": notes } })
  const path = (name: string) => join(server.project, name)
  model.title = "观察记录整理成表格"
  model.say(
    [...slowly("我先看一下你的记录。"), { call: "read", with: { filePath: path("观察.txt") } }],
    [{ call: "write", with: { filePath: path("观察.md"), content: table } }],
    slowly("好了：观察.md 里有三条记录，按日期排列。原来的文件没有动。")
  )

  yield* Effect.promise(async () => {
    const session = await server.session()
    const events = server.events()
    await events.next()
    console.log(`You    ${question}\n`)
    void server.prompt(session, question)
    for await (const event of events) {
      if (event.type === "session.idle") break
      tell(event.type, event.properties as any)
    }
    console.log(`\n\nThe file that the agent has written:\n\n${readFileSync(path("观察.md"), "utf8")}`)
  })
})

let lineIsOpen = false

const tell = (type: string, { delta, part }: any) => {
  if (type === "message.part.delta") {
    stdout.write(lineIsOpen ? delta : `Agent  ${delta}`)
    lineIsOpen = true
  }
  if (type === "message.part.updated" && part.type === "tool" && part.state.status === "completed") {
    stdout.write(`${lineIsOpen ? "\n" : ""}       [${part.tool}: ${part.state.title}]\n`)
    lineIsOpen = false
  }
}

await Effect.runPromise(Effect.scoped(demo))
