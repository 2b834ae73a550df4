// Fake web products, with the addresses, classes and events that the desktop relies on.

import { readFileSync } from "node:fs"
import type { RequestListener } from "node:http"
import { join } from "node:path"
import { recordOf } from "#common/json.ts"
import { PRODUCT_IDS, PRODUCT_VARIABLES, type ProductID } from "#common/product.ts"
import { listenOnLoopback } from "#desktop/local/http/server.ts"
import { readSharedSession } from "#desktop/workbench/sign-in/cookie-format.ts"
import { COOKIE_NAME } from "#test/cloud/sign-in.ts"

export type Site = Awaited<ReturnType<typeof openSite>>
/** Returns the body of a page, or undefined if the product has no such address. */
type ProductPages = (url: URL) => string | undefined

const PAGES: Record<ProductID, ProductPages> = { chat: chatPage, lambrek: writingPage, orrinford: reviewPage }

/** Each product has its own origin. The sign-in cookies are sent to all of them. */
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
    /** The environment of an app that shows these products. It overrides that of the cloud. */
    env: {
      [PRODUCT_VARIABLES.chat]: chat.url,
      [PRODUCT_VARIABLES.lambrek]: lambrek.url,
      [PRODUCT_VARIABLES.orrinford]: orrinford.url
    },
    /** The requested pages, with the user that the cookies named. */
    requests,
    /** Delays all pages until the returned function is called. */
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

function writingPage({ pathname }: URL) {
  if (pathname === "/" || pathname === "/latex")
    return readFileSync(join(import.meta.dirname, "writing-page.html"), "utf8")
  // Tests read the saved text from the site's list of requests.
  return pathname === "/save" ? "" : undefined
}

function reviewPage({ pathname }: URL) {
  if (pathname === "/") return `<header>审稿</header><main><h1>全部项目</h1></main>`
  const [, project] = /^\/project\/([\w-]+)\/?$/.exec(pathname) ?? []
  return project && `<header>审稿</header><main><h1>${project}</h1><a href="/">全部项目</a></main>`
}

const HEADER = `<header style="height: 48px">对话</header>`
/** The pages render their content this long after they have loaded. */
const LATER_MS = 300

function chatPage({ pathname }: URL) {
  if (pathname === "/") return `${HEADER}<main><h1>首页</h1></main>`
  if (/^\/journal(\/|$)/.test(pathname)) return journals
  if (pathname === "/subscription/requests") return requests
  if (pathname.startsWith("/scholar")) return scholars
  const [, conversation] = /^\/chat\/([\w-]+)/.exec(pathname) ?? []
  return conversation && `${HEADER}<main><h1>${conversation}</h1>${links}</main>`
}

const links = `
  <a href="https://other.example/">别的网站</a>
  <a href="/chat/next">下一段对话</a>`

const scholars = `${HEADER}
  <section aria-label="讨论设置">轮数</section>
  <main><h1>学者</h1></main>`

const journals = `
  <button onclick="location.assign('/')"><span data-icon="left"></span></button>
  <div id="journals"></div>
  <script>
    setTimeout(() => (journals.innerHTML = "<button> 我关注的期刊 </button>"), ${LATER_MS})
  </script>`

/** The exhibition is a drawer over the page of requests, which first shows a dialog of its own. */
const requests = `
  <div class="ant-modal-container">
    <div class="ant-modal-title">请求管理</div>
    <button class="ant-modal-close" onclick="this.parentElement.remove()">×</button>
  </div>
  <div class="ant-drawer ant-drawer-right" id="drawer">
    <div class="ant-drawer-content-wrapper" style="width: 480px; max-width: 480px">
      <div class="ant-drawer-header">
        <button class="ant-drawer-close">关闭</button>
        <button onclick="drawer.dataset.back = Number(drawer.dataset.back ?? 0) + 1"><span data-icon="left"></span></button>
        <div class="ant-drawer-title">知识库博览</div>
      </div>
    </div>
  </div>
  <script>
    setTimeout(() => drawer.classList.add("ant-drawer-open"), ${LATER_MS})
  </script>`
