// Finds the files, folders and agents that a text mentions with "@".

import { resolve } from "node:path"
import { pathToFileURL } from "node:url"
import { Effect } from "effect"
import { Agent } from "#server/config/agent/agent.ts"
import { files, readingsOf } from "#server/config/markdown/template.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { isOnOtherHost } from "#server/runtime/file/path.ts"
import { fromHome } from "#server/runtime/global.ts"
import { currentInstance, projectRoot } from "#server/runtime/instance/instance.ts"
import type { PromptOps, PromptPart } from "#server/tool/task/prompt-ops.ts"

/** Returns each name once, without the punctuation that ends a sentence. */
export const mentionsIn = (text: string): readonly string[] =>
  [...new Set(files(text).map(([, name = ""]) => name))].filter((name) => name !== "")

export const makeMentionResolver = Effect.gen(function* () {
  const agents = yield* Agent
  const fs = yield* FSUtil

  const partOf = Effect.fnUntraced(function* (
    mention: string,
    isTrusted: boolean
  ): Effect.fn.Return<PromptPart | undefined> {
    const instance = yield* currentInstance
    for (const name of readingsOf(mention)) {
      const path = resolve(projectRoot(instance), fromHome(name))
      if (!isTrusted && isOnOtherHost(instance.directory, path)) return undefined
      const found = yield* Effect.orElseSucceed(fs.stat(path), () => undefined)
      if (found !== undefined) {
        const mime = found.type === "Directory" ? "application/x-directory" : "text/plain"
        return { type: "file", url: pathToFileURL(path).href, filename: name, mime }
      }
      const agent = yield* agents.get(name)
      if (agent !== undefined) return { type: "agent", name: agent.name }
    }
    return undefined
  })

  const resolvePromptParts: PromptOps["resolvePromptParts"] = Effect.fn("SessionPrompt.resolvePromptParts")(function* (
    text,
    trusted = []
  ) {
    const find = Effect.fnUntraced(function* (name: string): Effect.fn.Return<readonly PromptPart[]> {
      const isTrusted = trusted.includes(name)
      const part = yield* partOf(name, isTrusted)
      if (part === undefined) return []
      return [isTrusted ? part : { ...part, origin: "foreign" }]
    })
    const parts = yield* Effect.forEach(mentionsIn(text), find, { concurrency: 16 })
    return [{ type: "text", text }, ...parts.flat()]
  })
  return resolvePromptParts
})
