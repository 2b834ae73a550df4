import { mkdirSync, mkdtempSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { assert, it } from "@effect/vitest"
import { Effect } from "effect"
import { pagePolicy } from "#common/network/page-file.ts"
import { RuntimeFlags } from "#server/runtime/runtime-flags.ts"
import { call, listenWith } from "#test/listener.ts"
import { serveSite } from "#test/site.ts"

const root = mkdtempSync(join(tmpdir(), "pages-"))
const pages = join(root, "renderer")
mkdirSync(join(pages, "assets"), { recursive: true })
writeFileSync(join(root, "secret.txt"), "secret")
for (const name of ["index.html", "sandbox.html", "assets/a.css"]) writeFileSync(join(pages, name), name)

it.live("serves the pages for every path that is no route", () =>
  Effect.gen(function* () {
    const { url } = yield* listenWith(undefined, { pages })
    const cases = [
      ["GET", "/", 200, "index.html", "text/html", pagePolicy],
      ["GET", "/server/bG9jYWw/session/ses_1?x=1", 200, "index.html", "text/html", pagePolicy],
      ["GET", "/..%2Fsecret.txt", 200, "index.html", "text/html", pagePolicy],
      ["GET", "/sandbox.html", 200, "sandbox.html", "text/html", "sandbox allow-scripts"],
      ["GET", "/assets/a.css", 200, "assets/a.css", "text/css; charset=utf-8", undefined],
      ["GET", "/assets/gone.js", 404, "", undefined, undefined],
      ["GET", "/api/gone", 404, "", undefined, undefined],
      ["POST", "/", 404, "", undefined, undefined]
    ] as const
    for (const [method, path, ...expected] of cases) {
      const { status, body, headers } = yield* call(url + path, { method })
      assert.deepStrictEqual(
        [status, body, headers["content-type"], headers["content-security-policy"]],
        expected,
        path
      )
    }
    // Without this, Firefox looks up the hosts of links that nobody has clicked.
    assert.strictEqual((yield* call(url)).headers["x-dns-prefetch-control"], "off")
  })
)

it.live("sends no credentials to an upstream, and reports if there are no pages", () =>
  Effect.gen(function* () {
    const site = yield* serveSite({ "/a.js": "论文" })
    const flags = RuntimeFlags.configLayer({ disableEmbeddedWebUi: true, webUiUpstream: new URL(site.url) })
    const { url } = yield* listenWith(flags, { pages, password: "p" })
    const headers = { authorization: `Basic ${btoa("kestrune:p")}`, cookie: "a=b" }

    assert.containSubset(yield* call(`${url}/a.js?q=1`, { headers }), { status: 200, body: "论文" })
    assert.strictEqual((yield* call(`${url}//elsewhere.invalid/x`, { headers })).status, 404)
    assert.strictEqual((yield* call(`${url}/a.js`, { method: "POST", headers })).status, 404)
    assert.deepStrictEqual(
      site.requests.map((request) => [request.url, request.headers.authorization, request.headers.cookie]),
      ["/a.js", "//elsewhere.invalid/x"].map((path) => [path, undefined, undefined])
    )

    const bare = yield* listenWith()
    assert.include((yield* call(bare.url)).body, "npm start")
  })
)
