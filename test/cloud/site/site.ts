// The web products for tests: pages with the addresses, classes and events that the desktop relies on.

import type { RequestListener } from "node:http"
import { PRODUCT_IDS, PRODUCT_VARIABLES, type ProductID } from "#common/product.ts"
import { recordOf } from "#desktop/cloud/answer.ts"
import { listenOnLoopback } from "#desktop/local/http/server.ts"
import { readSharedSession } from "#desktop/workbench/sign-in/cookie-format.ts"
import { COOKIE_NAME } from "#test/cloud/sign-in.ts"
import { chatPage } from "#test/cloud/site/chat.ts"
import { reviewPage } from "#test/cloud/site/review.ts"
import { writingPage } from "#test/cloud/site/writing.ts"

export type Site = Awaited<ReturnType<typeof openSite>>
/** Answers the body of a page, or nothing for an address that the product does not have. */
type ProductPages = (url: URL) => string | undefined

const PAGES: Record<ProductID, ProductPages> = { chat: chatPage, lambrek: writingPage, orrinford: reviewPage }

/** Each product has an origin of its own. The sign-in cookies reach them all. */
export async function openSite() {
  const requests: { product: ProductID; path: string; user: string | undefined }[] = []
  const open = (product: ProductID) =>
    listenOnLoopback(
      0,
      answer(product, (seen) => {
        requests.push(seen)
        return held
      })
    )
  let held: Promise<void> | undefined
  const [chat, lambrek, orrinford] = await Promise.all(PRODUCT_IDS.map(open))
  if (!chat || !lambrek || !orrinford) throw new Error("A product has no server")
  return {
    urls: { chat: chat.url, lambrek: lambrek.url, orrinford: orrinford.url },
    /** For an app that is to show these products; laid over that of the cloud. */
    env: {
      [PRODUCT_VARIABLES.chat]: chat.url,
      [PRODUCT_VARIABLES.lambrek]: lambrek.url,
      [PRODUCT_VARIABLES.orrinford]: orrinford.url
    },
    /** The pages that were asked for, with the user that the cookies named. */
    requests,
    /** Keeps every page waiting until the function that it gives back is called. */
    hold() {
      const { promise, resolve } = Promise.withResolvers<void>()
      held = promise
      return resolve
    },
    async [Symbol.asyncDispose]() {
      await Promise.all([chat, lambrek, orrinford].map((server) => server.close()))
    }
  }
}

const answer =
  (
    product: ProductID,
    see: (seen: { product: ProductID; path: string; user: string | undefined }) => Promise<void> | undefined
  ): RequestListener =>
  async ({ url: path = "/", headers }, response) => {
    if (path === "/favicon.ico") return void response.writeHead(404).end()
    const user = userOf(headers.cookie)
    await see({ product, path, user })
    const body = PAGES[product](new URL(path, "http://127.0.0.1"))
    response.writeHead(body === undefined ? 404 : 200, { "content-type": "text/html; charset=utf-8" })
    response.end(`<!doctype html><meta charset="utf-8"><title>${product}</title>
      <body data-user="${user ?? ""}">${body ?? "<p>没有这个页面</p>"}`)
  }

function userOf(header = "") {
  const cookies = header.split("; ").map((pair) => {
    const [name = "", value = ""] = pair.split(/=(.*)/s)
    return { name, value }
  })
  const id = recordOf(readSharedSession(cookies, COOKIE_NAME)?.["user"])["id"]
  return typeof id === "string" ? id : undefined
}
