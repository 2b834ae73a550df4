/*
 * Checks the OAuth provider together with the credential store, through a real file in the data
 * directory. All providers share one store, which reads the file anew for each call, so two
 * providers with the same name act like two connections to one server. The file and its copies are
 * deleted before each test, so the tests must run one after another.
 */
import { readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { Effect } from "effect"
import { beforeEach, expect, it } from "vitest"
import { McpAuth } from "#server/mcp/oauth/auth.ts"
import { McpOAuthProvider } from "#server/mcp/oauth/provider.ts"
import { Path } from "#server/runtime/global.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

const file = join(Path.data, "mcp-auth.json")
const url = "https://library.example/mcp"
const auth = await Effect.runPromise(Effect.provide(McpAuth, LayerNode.compile(McpAuth.node)))
const providerOf = (name: string, address = url) => new McpOAuthProvider(name, address, {}, auth)
const bearer = (access_token: string) => ({ access_token, token_type: "Bearer" })
const files = () => readdirSync(Path.data).filter((name) => name.startsWith("mcp-auth.json"))

beforeEach(() => files().forEach((name) => rmSync(join(Path.data, name))))

it("saves a copy of a damaged file before overwriting it", async () => {
  writeFileSync(file, '{"half":')
  expect(await providerOf("a").tokens()).toBeUndefined()
  // Both saves start at once. The store's lock makes the second one read the file that the first
  // has already repaired, so both entries survive and only one copy is made.
  await Promise.all(["a", "b"].map((name) => providerOf(name).saveTokens(bearer(name))))
  expect([await providerOf("a").tokens(), await providerOf("b").tokens()]).toEqual([bearer("a"), bearer("b")])
  expect(
    files()
      .slice(1)
      .map((name) => readFileSync(join(Path.data, name), "utf8"))
  ).toEqual(['{"half":'])
})

it("ignores and keeps an entry that it can't read", async () => {
  writeFileSync(file, JSON.stringify({ odd: { tokens: 3 }, a: { serverUrl: url, tokens: { accessToken: "a" } } }))
  expect(await providerOf("a").tokens()).toEqual(bearer("a"))
  await providerOf("b").saveTokens(bearer("b"))
  expect(JSON.parse(readFileSync(file, "utf8")).odd).toEqual({ tokens: 3 })
})

it("removes only the tokens that it has used itself", async () => {
  const slow = providerOf("a")
  const quick = providerOf("a")
  await quick.saveTokens(bearer("old"))
  // Reading makes this provider remember "old" as the token that it uses. The next save leaves
  // that memory behind the file, so the first invalidation finds "refreshed" and changes nothing.
  await slow.tokens()
  await quick.saveTokens(bearer("refreshed"))
  await slow.invalidateCredentials("tokens")
  await providerOf("a", "https://other.example").invalidateCredentials("all")
  // This read also updates the remembered token to "refreshed", so the next invalidation matches
  // and removes it.
  expect(await slow.tokens()).toEqual(bearer("refreshed"))
  await slow.invalidateCredentials("tokens")
  expect(await slow.tokens()).toBeUndefined()
})

// Zero means that the secret doesn't expire. One is a second after the Unix epoch, so long past.
it.each([
  [0, "id"],
  [1, undefined]
])("with a client secret that expires at %d, the client's id is %s", async (client_secret_expires_at, id) => {
  await providerOf("a").saveClientInformation({ client_id: "id", client_secret: "s", client_secret_expires_at })
  expect((await providerOf("a").clientInformation())?.client_id).toBe(id)
})

it("refuses authorization URLs that are not http or https", () =>
  expect(() => providerOf("a").redirectToAuthorization(new URL("file:///bin/sh"))).toThrow("returned a file: auth"))
