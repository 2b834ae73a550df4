// How a file of the pages is sent, by the desktop and by the agent server alike.

/**
 * The page shows what a model has written and holds the bridge, so only our own scripts run in it. It may call any
 * server, since the user lists them, and show any picture that she has asked for.
 */
export const pagePolicy = [
  "default-src 'self'",
  "script-src 'self' 'wasm-unsafe-eval'",
  "style-src 'self' 'unsafe-inline'",
  "img-src * data: blob:",
  "media-src 'self' data: blob:",
  "font-src 'self' data:",
  "connect-src * 'self' data: blob:",
  "worker-src 'self' blob:",
  "frame-src 'self' blob:",
  "object-src 'none'",
  "base-uri 'none'",
  "form-action 'none'"
].join("; ")

/** Shows a page that the agent has made. A `srcdoc` frame would inherit our policy, and its scripts would not run. */
export const SANDBOX_PAGE = "sandbox.html"
/** The query under which that page may use the network. */
export const SANDBOX_ONLINE = "?online"

/** `name` is the path below the root of the pages, without the first slash; `search` is the query with its "?". */
export function pageFileHeaders(name: string, search = ""): Record<string, string> {
  const type = mediaTypes[name.slice(name.lastIndexOf(".") + 1).toLowerCase()] ?? "application/octet-stream"
  return {
    "content-type": type,
    "x-content-type-options": "nosniff",
    // The name of an asset follows from its content.
    "cache-control": name.startsWith("assets/") ? "private, max-age=31536000, immutable" : "no-cache",
    ...(type === "text/html" && {
      "content-security-policy": name === SANDBOX_PAGE ? "sandbox allow-scripts" : pagePolicy
    }),
    // No content policy covers WebRTC and links that connect ahead, and either can carry the user's text. This holds in
    // all frames that the page makes, too. Chromium knows it since version 152, Firefox and Safari don't.
    ...(name === SANDBOX_PAGE && search !== SANDBOX_ONLINE && { "connection-allowlist": "()" })
  }
}

const mediaTypes: Readonly<Record<string, string>> = {
  // Without a charset: by exactly this type the client knows a route that the server doesn't have.
  html: "text/html",
  js: "text/javascript; charset=utf-8",
  mjs: "text/javascript; charset=utf-8",
  css: "text/css; charset=utf-8",
  txt: "text/plain; charset=utf-8",
  md: "text/plain; charset=utf-8",
  json: "application/json",
  webmanifest: "application/manifest+json",
  wasm: "application/wasm",
  svg: "image/svg+xml",
  png: "image/png",
  ico: "image/x-icon",
  woff2: "font/woff2",
  woff: "font/woff",
  ttf: "font/ttf",
  wav: "audio/wav"
}
