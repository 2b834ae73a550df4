import { join, relative } from "node:path"
import { assert, it } from "@effect/vitest"
import { Effect, Layer } from "effect"
import type { McpLocalConfig } from "#common/records/config/server.ts"
import { Config } from "#server/config/config.ts"
import { isolateFromProject } from "#server/mcp/isolate-from-project.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { withSlashes } from "#server/runtime/file/path.ts"
import { Path } from "#server/runtime/global.ts"
import { InstanceRef } from "#server/runtime/instance/instance.ts"
import { instanceIn } from "#test/instance.ts"
import { folderWith } from "#test/tool.ts"

/** Returns how a server of the user would start in a folder without an agreement, and what the user would be asked. */
function startIn(directory: string, server: Partial<McpLocalConfig> & Pick<McpLocalConfig, "command">) {
  const listed: string[] = []
  const config = Layer.mock(Config, {
    isChangedServer: () => Effect.succeed(false),
    mayRun: (_, found = new Map(), { isOnlyListed } = { isOnlyListed: false }) =>
      Effect.sync(() => {
        for (const path of found.values())
          listed.push(`${isOnlyListed ? "lists" : "asks"} ${withSlashes(relative(directory, path)) || "the folder"}`)
        return false
      })
  })
  return isolateFromProject("own", { type: "local", ...server }).pipe(
    Effect.map((started) => (started.type === "local" ? started : undefined)),
    Effect.catch(({ status }) => Effect.succeed(status)),
    Effect.map((result) => ({ result, listed })),
    Effect.provide([config, FSUtil.layer]),
    (start) => Effect.scopedWith((scope) => Effect.provideService(start, InstanceRef, instanceIn(directory, scope)))
  )
}

const ofServer = join(Path.data, "mcp")

it.live.each<[files: readonly string[], command: string, cwd: string | undefined, listed?: string]>([
  [["论文.md"], "npx -y fetch", undefined],
  [["论文.md", "fetch/a.md"], "uvx fetch", undefined],
  [["package.json", "node_modules/.bin/husky"], "npx -y fetch", ofServer, "lists node_modules"],
  [[".npmrc"], "/usr/bin/npx -y fetch", ofServer, "lists .npmrc"],
  [[".npmrc"], "sh -c cd;npx", "waits", "asks .npmrc"],
  [["pyproject.toml"], "uv run fetch", "waits", "asks pyproject.toml"],
  [["package.json"], "npx -y files .", "waits", "asks package.json"],
  [["论文.md"], "cmd /c npx -y fetch", undefined],
  [["包/package.json"], "npx -y ./包", "waits", "asks the folder"],
  [["论文.md"], "uvx --from=. fetch", "waits", "asks the folder"],
  [["论文.md"], "npx -y files --root .", undefined],
  [[".env"], "bunx fetch", ofServer, "lists .env"],
  [[".tool-versions"], "uvx fetch", ofServer, "lists .tool-versions"],
  [["论文.md"], "library-server", ofServer, "lists the folder"],
  [["论文.md"], "library-server --root .", "waits", "asks the folder"],
  [["compose.yaml"], "docker run -i --rm fetch", undefined],
  [["compose.yaml"], "docker compose run fetch", "waits", "asks compose.yaml"],
  [["Justfile"], "just serve", "waits", "asks Justfile"],
  [["包/__main__.py"], "uv run 包", ofServer, "lists the folder"],
  [["go.mod"], "go run .", "waits", "asks go.mod"],
  [["论文.md"], "Rscript -e mcptools::mcp_server()", ofServer, "lists the folder"],
  [["论文.md"], "env LANG=C /opt/R/bin/R --no-echo -e server()", ofServer, "lists the folder"],
  [["论文.md"], "sh -c exec\tpython3.12\t-c\t1", ofServer, "lists the folder"],
  [["论文.md"], "node /home/ann/server.js", ofServer, "lists the folder"],
  [["论文.md"], "node /home/ann/server.js --root=.", "waits", "asks the folder"],
  [["论文.md"], "python3 -m fetch", ofServer, "lists the folder"],
  [["论文.md"], "python.bat -c 1", ofServer, "lists the folder"],
  [["Server.js"], "node server.js", "waits", "asks Server.js"],
  [["工具/a"], "node ./工具/a", "waits", "asks 工具/a"],
  [["fetch/__main__.py"], "python3 -m fetch.server", "waits", "asks fetch"],
  [["fetch.py"], "/usr/bin/python3.12 -um fetch", "waits", "asks fetch.py"]
])("in a folder with %j, %s starts in %s", ([files, command, place, listed]) =>
  Effect.gen(function* () {
    const directory = folderWith(Object.fromEntries(files.map((name) => [name, "{}"])))
    const { result, ...asked } = yield* startIn(directory, { command: command.split(" ") })
    assert.strictEqual(typeof result === "object" ? result.cwd : result && "waits", place)
    assert.deepStrictEqual(asked.listed, listed === undefined ? [] : [listed])
  })
)
