// Serves the page inside every window as an "isolated app", with the manifest, address and files that the browser
// requires.

import { createHash } from "node:crypto"
import { program } from "#desktop/host/app/program.ts"
import { fileResponse } from "#desktop/host/session/file.ts"

/** The app's id: 32 bytes that can be chosen freely, and an ending that marks an app under development, in base 32. */
export const frameOrigin = `isolated-app://${base32([...createHash("sha256").update("quorvel window frame").digest(), 0, 0, 2])}/`

export async function frameFile(path: string): Promise<Response | undefined> {
  if (path === "/.well-known/manifest.webmanifest") return Response.json(manifest())
  const [, font, fontFile] = /^\/font\/(inter|noto-sans-sc)\/(index\.css|files\/[\w-]+\.woff2)$/.exec(path) ?? []
  if (font) return fileResponse(new URL(import.meta.resolve(`@fontsource-variable/${font}/${fontFile}`)))
  const [, icon] = /^\/icon\/([\w-]+\.svg)$/.exec(path) ?? []
  if (icon) return fileResponse(new URL(import.meta.resolve(`lucide-static/icons/${icon}`)))

  const [, name, extension] = /^\/([\w-]+\.(html|css|png|js))$/.exec(path === "/" ? "/index.html" : path) ?? []
  if (!name) return undefined
  // The build has bundled the scripts.
  const folder = extension === "js" ? "../../../dist/host/frame" : "../page/frame"
  return fileResponse(new URL(`${folder}/${name}`, import.meta.url))
}

function manifest() {
  const permissions = ["controlled-frame", "cross-origin-isolated", "clipboard-read", "clipboard-write", "autoplay"]
  return {
    id: "/",
    name: program.name,
    version: "1.0.0",
    scope: "/",
    start_url: "/",
    display: "standalone",
    icons: [{ src: "/icon.png", sizes: "256x256", type: "image/png", purpose: "any" }],
    permissions_policy: {
      ...Object.fromEntries(permissions.map((name) => [name, ["self"]])),
      // Without this, the browser would refuse it to all embedded pages.
      fullscreen: ["*"]
    }
  }
}

function base32(bytes: number[]): string {
  const bits = bytes.map((byte) => byte.toString(2).padStart(8, "0")).join("")
  return bits.replace(/.{5}/g, (five) => "abcdefghijklmnopqrstuvwxyz234567".charAt(parseInt(five, 2)))
}
