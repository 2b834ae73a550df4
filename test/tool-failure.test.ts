// Why tool calls fail, as it is stored with them for the user.

import { mkdirSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { assert, it } from "@effect/vitest"
import { Effect } from "effect"
import { vi } from "vitest"
import type { ToolFailureReason } from "#common/tool/tool-failure.ts"
import { pdfOf } from "#test/pdf.ts"
import { toolStates, withServer } from "#test/server.ts"
import { useTools } from "#test/use-tools.ts"

/** 中文摘要：這是一篇關於熱島效應的論文，結論如下。 */
const BIG5 = "a4a4a4e5ba4bad6ea147b36fac4fa440bd67c3f6a9f3bcf6ae71aec4c0b3aababdd7a4e5a141b5b2bdd7a670a455a1430a"

const FILES: Readonly<Record<string, string | Uint8Array>> = {
  "论文.tex": "绪论\n绪论\n结论\n",
  "长文.md": "一行\n".repeat(3000),
  "旧稿.txt": Buffer.from(BIG5, "hex"),
  "照片.raw": Buffer.from([0, 1, 2, 3, 0, 255, 254, 0]),
  "扫描.pdf": pdfOf([[]]),
  "加密.pdf": pdfOf([["摘要"]], { encrypted: true }),
  "坏的.docx": Buffer.from("PK\x03\x04\0\0\0"),
  "~$论文.docx": Buffer.alloc(165, "\x03Ann\0"),
  "密信.md": "不给看"
}

const CASES: readonly (readonly [tool: string, args: object, reason: ToolFailureReason])[] = [
  ["read", { filePath: "没有.md" }, "notFound"],
  ["read", { filePath: ["论文.tex"] }, "invalid"],
  ["read", { filePath: "论文.tex", offset: 99 }, "invalid"],
  ["read", { filePath: "密信.md" }, "forbidden"],
  ["read", { filePath: "照片.raw" }, "binary"],
  ["read", { filePath: "扫描.pdf" }, "scan"],
  ["read", { filePath: "加密.pdf" }, "locked"],
  ["read", { filePath: "坏的.docx" }, "damaged"],
  ["read", { filePath: "~$论文.docx" }, "lockFile"],
  ["glob", { pattern: "*", path: "没有" }, "noFolder"],
  ["grep", { pattern: "(" }, "invalid"],
  ["write", { filePath: "长文.md", content: "短了" }, "unread"],
  ["write", { filePath: "新的.docx", content: "文字" }, "binary"],
  ["write", { filePath: "文件夹", content: "文字" }, "notFound"],
  ["edit", { filePath: "论文.tex", oldString: "引言", newString: "序言" }, "noMatch"],
  ["edit", { filePath: "论文.tex", oldString: "绪论", newString: "引言" }, "ambiguous"],
  ["edit", { filePath: "论文.tex", oldString: "结论", newString: "结论" }, "unchanged"],
  ["edit", { filePath: "旧稿.txt", oldString: "論文", newString: "论文" }, "encoding"],
  ["bash", { command: "ls", description: "列出文件", workdir: "没有" }, "noFolder"],
  ["skill", { name: "没有" }, "noSkill"],
  ["task", { description: "查", prompt: "查", subagent_type: "没有" }, "noAgent"],
  ["webfetch", { url: "ftp://a.cn" }, "invalid"],
  ["webfetch", { url: "http://127.0.0.1:1/" }, "network"]
]

it.live("each failed call says why, in terms of the user", () =>
  withServer(
    { config: { permission: { "*": "allow", read: { "*": "allow", "密信.md": "deny" } } } },
    async (server, model) => {
      mkdirSync(join(server.project, "文件夹"))
      for (const [name, content] of Object.entries(FILES)) writeFileSync(join(server.project, name), content)
      const states = await useTools(server, model, ...CASES.map(([tool, args]) => [tool, args] as const))
      const found = CASES.map(([tool, args], at) => [tool, args, states[at]?.reason ?? states[at]])
      assert.deepStrictEqual<unknown>(found, CASES)
    }
  )
)

it.live("a call that the user refuses says how", () => {
  const config = { permission: { "*": "allow", bash: "ask" } } as const
  const environment = { KESTRUNE_ENABLE_QUESTION_TOOL: "1" }
  return withServer({ config, environment }, async (server, model) => {
    model.otherwise = () => "好了"
    const command = { call: "bash", with: { command: "touch a", description: "新建" } }
    const question = { question: "用哪个？", header: "选择", options: [{ label: "一", description: "" }] }
    for (const [call, kind, action, body, reason] of [
      [command, "permission", "reply", { reply: "reject" }, "rejected"],
      [command, "permission", "reply", { reply: "reject", message: "先备份" }, "corrected"],
      [{ call: "question", with: { questions: [question] } }, "question", "reject", {}, "dismissed"]
    ] as const) {
      model.say(call)
      const end = Effect.runPromise(toolStates(server))
      const id = await vi.waitFor(async () => {
        const [request] = await server.request<readonly { readonly id: string }[]>("GET", `/${kind}`)
        return request!.id
      }, 20_000)
      await server.request("POST", `/${kind}/${id}/${action}`, body)
      assert.containSubset(await end, [{ status: "error", reason }])
    }
  })
})
