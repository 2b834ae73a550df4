/*
 * Calls the review handlers as a page would, against a test cloud that serves reviews and records
 * requests. The signed-in account sits in a mutable object that both the sync and the adoption
 * read, so a test can sign the user out between two calls. The recorded requests show which calls
 * were refused before anything was sent.
 */
import { randomUUID } from "node:crypto"
import { EventEmitter } from "node:events"
import type { BrowserWindow } from "electron"
import { expect, onTestFinished, test } from "vitest"
import type { DesktopAccount } from "#common/bridge/account.ts"
import type { ReviewSection } from "#common/bridge/review.ts"
import { reviewOperations } from "#desktop/workbench/operations/review.ts"
import { signedInClient } from "#test/cloud/client.ts"
import { openCloud } from "#test/cloud/cloud.ts"
import { serveReviews } from "#test/cloud/review.ts"

/**
 * The handlers under test ignore this argument, so an empty window is enough.
 */
const page = { id: "w", window: {} as BrowserWindow, folder: () => "" }

async function start({ isConfigured = true } = {}) {
  const cloud = await openCloud()
  onTestFinished(() => cloud[Symbol.asyncDispose]())
  const orrinford = serveReviews(cloud).env.RZ_ORRINFORD_URL
  // Without the address in its configuration, the client has no base for reviews, which is what
  // the "unconfigured" case needs.
  const client = await signedInClient(cloud, isConfigured ? { orrinford } : {})
  const user: { account: DesktopAccount | null } = { account: { ...(await client.status()), name: "" } }
  const sync = { ensure: async () => user.account }
  const adoption = { current: () => user.account, generation: () => 0 }
  return { cloud, user, bridge: reviewOperations(Promise.resolve({ client, sync, adoption }), new EventEmitter()) }
}

test("a page gets the reason why a review did not start, and nothing is requested for another account", async () => {
  const { cloud, user, bridge } = await start()
  const review = { documentID: "d", accountID: "user-1", goal: "检查", requestID: randomUUID(), confirmed: true }
  // Starts from a valid request and lets a case replace single fields, so each refusal has one
  // cause.
  const begin = (more: object) =>
    bridge["quorvel.review.fromWord"](page, { ...review, expectedUpdatedAt: "v1", ...more })
  // The signed-in user is user-1, so a request made for user-2 fails the comparison before the
  // review service is called.
  expect(await begin({ accountID: "user-2" })).toEqual({ ok: false, code: "account-changed" })
  expect(await begin({ confirmed: false })).toEqual({ ok: false, code: "unavailable" })
  expect(await begin({ expectedUpdatedAt: "v".repeat(201) })).toEqual({ ok: false, code: "unavailable" })
  user.account = null
  expect(await begin({})).toEqual({ ok: false, code: "login" })
  // Reading a task passes no expected user, but still needs a confirmed sign-in.
  expect(await bridge["quorvel.review.task"](page, "t")).toEqual({ ok: false, code: "login" })
  // Checked last, so it covers all five refused calls above.
  expect(cloud.requests).toEqual([])
})

test("without the address of the service, a review is refused for good", async () => {
  const { bridge } = await start({ isConfigured: false })
  const review = {
    accountID: "user-1",
    goal: "检查",
    requestID: randomUUID(),
    confirmed: true,
    expectedUpdatedAt: "v1"
  }
  // Everything else in the request is valid, so the missing address alone decides the answer.
  const answer = await bridge["quorvel.review.fromWord"](page, { ...review, documentID: "d" })
  expect(answer).toEqual({ ok: false, code: "unconfigured" })
})

test("only known sections can be read", async () => {
  const { cloud, bridge } = await start()
  // The cast lets a name through that the type forbids, as a page could send at run time.
  const read = (section: string) => bridge["quorvel.review.section"](page, "review-1", section as ReviewSection)
  expect(await read("comparison")).toEqual({ ok: true, value: [] })
  // Plain objects inherit a "constructor" property, so a lookup in one would find something; the
  // Map has no such entry.
  expect(await read("constructor")).toEqual({ ok: false, code: "unavailable" })
  expect(cloud.requests.map(({ path }) => path)).toEqual(["/orrinford/projects/review-1/journals/comparison"])
})
