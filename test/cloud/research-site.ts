// Scholarly sites for tests: one listener that answers for any host name over plain http.

import type { IncomingHttpHeaders } from "node:http"
import { listenOnLoopback } from "#desktop/local/http/server.ts"
import { pdfOf } from "#test/pdf.ts"

export type ResearchSite = Awaited<ReturnType<typeof openResearchSite>>

/**
 * Two host names give two origins, though one listener answers for both. Signing in starts at the
 * identity host and returns to the library through the link on "/consent", so the cookie belongs
 * to the library.
 */
const LIBRARY = "http://lib.a.edu.cn"
const IDENTITY = "http://id.b.edu.cn"
/** A title of 300 bytes, the longest that file names have to cope with. */
export const LONG_TITLE = "基于深度学习的中文学术文献自动摘要方法研究".repeat(5).slice(0, 100)

interface Asked {
  host: string
  path: string
  headers: IncomingHttpHeaders
}

interface Answer {
  status?: number
  headers?: Record<string, string>
  body?: string | Uint8Array
  /** Sends half of the body at once, and the rest when this promise resolves. */
  rest?: Promise<unknown>
}

export async function openResearchSite() {
  const requests: Asked[] = []
  // One promise serves all requests for "/slow.pdf". After `release`, later requests get the whole
  // file without a pause.
  const held = Promise.withResolvers<void>()
  // Looked up before `PAGES`, so a test can replace a built-in page. The map belongs to this one
  // site, whereas `PAGES` is shared by all.
  const added = new Map([["/slow.pdf", () => file("慢.pdf", PAPER, held.promise)]])
  const { url, close } = await listenOnLoopback(0, async ({ url: target = "/", headers }, response) => {
    // The target is just a path, so `URL` needs some base. The host that was really asked for
    // comes from the header, and the query is left out of `path`.
    const { pathname: path } = new URL(target, "http://any")
    const host = headers.host ?? ""
    requests.push({ host, path, headers })
    const answer = added.get(path) ?? PAGES[path] ?? missing
    const { status = 200, headers: own, body = "", rest }: Answer = answer()
    const bytes = Buffer.from(body)
    // The length is that of the whole body even when half is held back, so the browser knows that
    // more will follow. The page's own headers come last and can replace the content type.
    response.writeHead(status, { "content-type": "text/html; charset=utf-8", "content-length": bytes.length, ...own })
    // Without `rest` the end is undefined and the whole body is sent here. Otherwise an odd length
    // is cut at the rounded-down middle in both places: 5 bytes are sent as 2 and then 3, so none
    // is lost or repeated.
    response.write(bytes.subarray(0, rest ? bytes.length / 2 : undefined))
    await rest
    response.end(rest && bytes.subarray(bytes.length / 2))
  })

  return {
    url,
    /** For `openWindow`: resolves these host names to this site, and makes the start page unreachable. */
    switches: [
      `--host-resolver-rules=${["MAP *.edu.cn", "MAP *.cnki.net"].map((rule) => `${rule} ${url.slice(7)}`).join()},MAP *.bing.com ~NOTFOUND`
    ],
    library: LIBRARY,
    identity: IDENTITY,
    paper: PAPER,
    requests,
    // Compares the path alone, so requests to different hosts or with different queries count
    // together.
    seen: (path: string) => requests.filter((asked) => asked.path === path),
    /** Adds or replaces a page. */
    answer: (path: string, answer: () => Answer) => void added.set(path, answer),
    /** Sends the rest of "/slow.pdf". */
    release: held.resolve,
    [Symbol.asyncDispose]: close
  }
}

/**
 * Title and body are inserted as they are, so callers have to pass text that is already valid
 * HTML.
 */
export const page = (title: string, body: string) =>
  `<!doctype html><meta charset="utf-8"><title>${title}</title>${body}`

/** A response with which a site offers a file for download. */
export const file = (
  name: string,
  body: string | Uint8Array,
  rest?: Promise<unknown>,
  type = "application/octet-stream"
): Answer => ({
  headers: {
    "content-type": type,
    "content-disposition": `attachment; filename*=UTF-8''${encodeURIComponent(name)}`
  },
  body,
  ...(rest && { rest })
})

/**
 * Built once when the module loads. Its 20 pages are numbered from 第1页 to 第20页, and tests can
 * compare a download with these same bytes.
 */
const PAPER = pdfOf(Array.from({ length: 20 }, (_, number) => [`第${number + 1}页`, "碳汇与森林管理"]))

const ICON = `<svg xmlns="http://www.w3.org/2000/svg" width="16" height="16"><circle cx="8" cy="8" r="8" fill="navy"/></svg>`

const missing = () => ({ status: 404, body: page("没有这个页面", "<p>404") })

/**
 * Used by "/login" and also by "/expired", which offers this HTML under the name paper.pdf, as a
 * site does when a session has run out. The action is relative, so the form stays on the host that
 * showed it.
 */
const LOGIN = `<form action="/consent"><label>学号 <input name="user"></label> <button>登录</button></form>`

/**
 * The entries are functions, so they can refer to `home`, which is declared further down, and each
 * request gets a fresh answer. "/broken" leaves out the last 100 bytes of the paper, so the PDF
 * has no proper end.
 */
const PAGES: Record<string, () => Answer> = {
  "/": () => ({ body: page("图书馆", home) }),
  "/favicon.ico": () => ({ headers: { "content-type": "image/svg+xml" }, body: ICON }),
  "/icon.svg": () => ({ headers: { "content-type": "image/svg+xml" }, body: ICON }),
  "/article": () => ({ body: page("森林碳汇研究", `<h1>森林碳汇研究</h1><a href="/link">下载全文</a>`) }),
  "/login": () => ({ body: page("统一身份认证", LOGIN) }),
  "/consent": () => ({ body: page("同意", `<h1>是否同意？</h1><a href="${LIBRARY}/back">同意</a>`) }),
  "/back": () => ({
    headers: { "set-cookie": "signed-in=1; path=/; max-age=86400" },
    body: page("欢迎", "<h1>欢迎</h1>")
  }),

  // The link to a paper is redirected twice.
  "/link": () => ({ status: 302, headers: { location: "/resolve" } }),
  "/resolve": () => ({ status: 302, headers: { location: "/paper" } }),
  "/paper": () => file(`${LONG_TITLE}.pdf`, PAPER, undefined, "application/pdf"),
  "/shown.pdf": () => ({ headers: { "content-type": "application/pdf" }, body: PAPER }),
  // The name is 残缺.pdf in GB18030, which Chromium ignores.
  "/broken": () => ({
    headers: { "content-type": "application/pdf", "content-disposition": "attachment; filename=%B2%D0%C8%B1.pdf" },
    body: PAPER.subarray(0, PAPER.length - 100)
  }),
  "/expired": () => file("paper.pdf", page("登录", LOGIN)),
  "/refs": () => file("refs.bib", "@article{li2024, title = {森林碳汇}}\n".padEnd(400)),

  "/verify/home": () => ({ body: "<!doctype html><title></title><body></body>" }),
  "/captcha": () => ({
    body: page("检索", `<h1>检索</h1><iframe title="安全验证" src="/captcha/frame" width="320" height="200"></iframe>`)
  }),
  "/captcha/frame": () => ({
    body: page("验证", `<button onclick="parent.document.querySelector('iframe').remove()">拖动滑块</button>`)
  })
}

/**
 * Built when the module loads, so `ICON` and `IDENTITY` have to be declared above it. The script
 * prints the page's cookies or "未登录", which shows whether "/back" has set its cookie for this
 * host.
 */
const home = `
  <link rel="icon" href="data:image/svg+xml;base64,${Buffer.from(ICON).toString("base64")}">
  <h1>图书馆</h1>
  <a href="/article">森林碳汇研究</a>
  <a href="/article" target="_blank">在新窗口中打开</a>
  <a href="/link" target="_blank">在新窗口中下载</a>
  <button onclick="open('${IDENTITY}/login', '', 'width=400,height=500')">登录</button>
  <script>document.body.append(document.cookie || "未登录")</script>`
