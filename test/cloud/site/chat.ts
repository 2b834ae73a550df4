/**
 * Picks a fixed HTML body by the path of an address: home, journals, requests, scholars or a
 * single conversation. A conversation page carries the id from its path, while journals and
 * requests run a script that changes them `LATER_MS` after it starts. A path that fits none of
 * these gives undefined.
 */
const HEADER = `<header style="height: 48px">对话</header>`
/** The pages fill themselves only after they have loaded. */
const LATER_MS = 300

export function chatPage({ pathname }: URL) {
  if (pathname === "/") return `${HEADER}<main><h1>首页</h1></main>`
  // The group ends the word, so `/journal` and `/journal/3` match but `/journals` does not.
  if (/^\/journal(\/|$)/.test(pathname)) return journals
  if (pathname === "/subscription/requests") return requests
  if (pathname.startsWith("/scholar")) return scholars
  // `/chat/a-1/x` gives `a-1`. A path without an id leaves `conversation` undefined, and that
  // becomes the result.
  const [, conversation] = /^\/chat\/([\w-]+)/.exec(pathname) ?? []
  return conversation && `${HEADER}<main><h1>${conversation}</h1>${links}</main>`
}

const links = `
  <a href="https://other.example/">别的网站</a>
  <a href="/chat/next">下一段对话</a>`

const scholars = `${HEADER}
  <section aria-label="讨论设置">轮数</section>
  <main><h1>学者</h1></main>`

/**
 * The script reaches the `div` through the global variable that browsers make from its id.
 */
const journals = `
  <button onclick="location.assign('/')"><span data-icon="left"></span></button>
  <div id="journals"></div>
  <script>
    setTimeout(() => (journals.innerHTML = "<button> 我关注的期刊 </button>"), ${LATER_MS})
  </script>`

/** The exhibition opens over the page of requests, which shows its own dialog first. */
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
