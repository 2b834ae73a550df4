import { mkdirSync, mkdtempSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { dirname, join } from "node:path"
import { fileURLToPath, pathToFileURL } from "node:url"
import { it } from "@effect/vitest"
import { Effect } from "effect"
import { expect } from "vitest"
import { Npm } from "#server/config/npm/npm.ts"
import { applyDraft, draftOf } from "#server/config/plugin/draft.ts"
import { checkPluginCompatibility, createPluginEntry } from "#server/config/plugin/entry.ts"
import { PluginLoader } from "#server/config/plugin/loader.ts"
import { serverPlugins } from "#server/config/plugin/module.ts"
import { deduplicatePluginOrigins, resolvePluginSpec } from "#server/config/plugin/specifier.ts"

function folderWith(files: Readonly<Record<string, string>>) {
  const folder = mkdtempSync(join(tmpdir(), "plugin-"))
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, name)), { recursive: true })
    writeFileSync(join(folder, name), text)
  }
  return pathToFileURL(folder).href
}

it.live("turns paths into file URLs, and keeps the last mention of each plugin", () =>
  Effect.gen(function* () {
    const folder = folderWith({ "whole/package.json": "{}", "whole/index.js": "", "plain/index.mjs": "" })
    const items = ["a@1", "./whole", "b", ["./plain", { n: 1 }], "C:\\p", `${folder}/whole`, "./论 文#", "a@2"] as const
    const configFile = fileURLToPath(`${folder}/kestrune.json`)
    const specs = yield* Effect.forEach(items, (item) => resolvePluginSpec(item, configFile))
    expect((yield* deduplicatePluginOrigins(specs.map((spec) => ({ spec })))).map(({ spec }) => spec)).toEqual([
      "b",
      [`${folder}/plain/index.mjs`, { n: 1 }],
      "file:///C:/p",
      `${folder}/whole`,
      `${folder}/${encodeURIComponent("论 文#")}`,
      "a@2"
    ])
  })
)

it.live.each([
  ["package", "", { exports: { "./server": { import: "./own.js" } }, main: "lib/main.js" }, "/own.js"],
  ["package", "", { exports: { ".": "./own.js" }, main: "lib/main" }, "/lib/main.js"],
  ["package", "", { exports: { ".": "./own.js" } }, undefined],
  ["package", "", {}, "/index.js"],
  ["package", "", { main: "../../../bin/sh" }, "no module of its package"],
  ["./file", "", { exports: {} }, "/index.js"],
  ["./file", "/own.js", { main: "lib/main.js" }, "/own.js"]
] as const)("finds the entry of a plugin (%#)", ([spec, target, manifest, expected]) =>
  Effect.gen(function* () {
    const folder = folderWith({
      "package.json": JSON.stringify(manifest),
      "own.js": "",
      "index.js": "",
      "lib/main.js": ""
    })
    const found = yield* Effect.match(createPluginEntry(spec, folder + target, "server"), {
      onSuccess: ({ entry }) => entry?.slice(folder.length),
      onFailure: ({ message }) => message.split("which is ")[1]
    })
    expect(found).toBe(expected)
  })
)

it.live("refuses a package that doesn't support this version, from version 1 on", () =>
  Effect.gen(function* () {
    const pkg = { dir: "", manifestPath: "", json: { engines: { kestrune: "^2" } } }
    for (const running of ["2.3.0", "0.9.0", "local"]) yield* checkPluginCompatibility(pkg, running)
    const { message } = yield* Effect.flip(checkPluginCompatibility(pkg, "1.0.0"))
    expect(message).toBe("Plugin requires kestrune ^2 but running 1.0.0")
  })
)

it.live("retries an incomplete directory once, and keeps the order of plugins", () =>
  Effect.gen(function* () {
    const folder = folderWith({ "late/x": "", "never/x": "", "ready.mjs": "export const n = 2" })
    const heard: string[] = []
    const loaded = yield* PluginLoader.loadExternal({
      items: ["late", "never", "ready.mjs"].map((name) => ({ spec: `${folder}/${name}` })),
      kind: "server",
      wait: Effect.sync(() => {
        heard.push("wait")
        writeFileSync(new URL(`${folder}/late/index.mjs`), "export const n = 1")
      }),
      report: (spec, { stage }) => Effect.sync(() => heard.push(`${stage} ${spec.slice(folder.length)}`))
    })
    expect(loaded.map(({ mod }) => mod["n"])).toEqual([1, 2])
    expect(heard).toEqual(["wait", "install /never"])
  }).pipe(Effect.provide(Npm.layer))
)

const server = () => ({})
const other = () => ({})

it.each([
  [{ default: { id: "a", server: 1 } }, "Plugin p has invalid server export"],
  [{ default: { id: "a", server, tui: 1 } }, "Plugin p has invalid tui export"],
  [{ default: { id: "a", server, tui: server } }, "either server() or tui(), not both"],
  [{ default: { tui: server } }, "Plugin p must default export an object with server()"],
  [{ default: { server } }, "Path plugin p must export id"],
  [{ server, version: 3 }, "Plugin export is not a function"]
])("refuses a malformed module (%#)", (mod, message) =>
  expect(() => serverPlugins({ spec: "p", source: "file", pkg: undefined, mod })).toThrow(message)
)

it("ignores plugins of the second runtime", () => {
  const module = { spec: "p", source: "file", pkg: undefined } as const
  expect(serverPlugins({ ...module, mod: { default: { id: "a", setup: server } } })).toEqual([])
  expect(serverPlugins({ ...module, mod: { default: { id: "a", setup: other, server } } })).toHaveLength(1)
})

it("starts each function of a module in the older format once, sorted by name", () => {
  const mod = { default: server, b: server, A: other }
  expect(serverPlugins({ spec: "p", source: "file", pkg: undefined, mod })).toEqual([other, server])
})

it("returns the original objects where a hook has changed nothing", () => {
  const original = {
    kept: { list: [{ a: 1 }] },
    changed: [{ a: 1 }, { a: 2 }],
    emptied: { a: undefined } as object,
    server
  }
  const draft = draftOf(original)
  expect(applyDraft(original, draft)).toBe(original)
  draft.changed[1]!.a = 3
  draft.emptied = { b: undefined }
  const settled = applyDraft(original, draft)
  draft.changed[1]!.a = 4
  expect(settled).toStrictEqual({ ...original, changed: [{ a: 1 }, { a: 3 }], emptied: { b: undefined } })
  expect(settled.kept).toBe(original.kept)
  expect(original.changed).toEqual([{ a: 1 }, { a: 2 }])
})
