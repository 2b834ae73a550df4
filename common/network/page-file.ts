// HTTP headers for the files of the pages, used by both the desktop app and the agent server.

import { connectionAllowlist, SANDBOX_PAGE } from "#common/network/sandbox.ts"

/**
 * The page shows text from models and has access to the bridge, so only our own scripts may run in it. It may connect
 * to any server, because the user can add servers, and load any picture that the user asks for.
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

/** `name` is the path below the root of the pages, without a leading slash. `search` is the query with its "?". */
export function pageFileHeaders(name: string, search = ""): Record<string, string> {
  const type = mediaTypes[name.slice(name.lastIndexOf(".") + 1).toLowerCase()] ?? "application/octet-stream"
  return {
    "content-type": type,
    "x-content-type-options": "nosniff",
    // Firefox looks up the host of every link as soon as the page shows it, and the model chooses the links of an answer.
    "x-dns-prefetch-control": "off",
    // The names of assets contain a hash of their content.
    "cache-control": name.startsWith("assets/") ? "private, max-age=31536000, immutable" : "no-cache",
    ...(type === "text/html" && {
      "content-security-policy": name === SANDBOX_PAGE ? "sandbox allow-scripts" : pagePolicy
    }),
    ...(name === SANDBOX_PAGE && { "connection-allowlist": connectionAllowlist(search) })
  }
}

const mediaTypes: Readonly<Record<string, string>> = {
  // Without a charset, because the client recognises by this exact type that the server doesn't know a route and has
  // sent a page.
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
