// Downloads the images and other binary files of a LaTeX project from the sign-in service's public storage.

import { createHash } from "node:crypto"
import { textOf } from "#common/json.ts"
import { send } from "#desktop/cloud/request/send.ts"
import { bytesOf, discardBody } from "#desktop/cloud/request/stream.ts"
import type { Cloud } from "#desktop/cloud/settings.ts"

/** The address and the size that the project's record states for a file. */
interface StoredAsset {
  url: unknown
  size: unknown
}

/**
 * Applied twice: to the declared length, then by `bytesOf` to the body itself.
 */
const MAX_BYTES = 32 * 1024 * 1024
const TIMEOUT_MS = 120_000

/**
 * The address is checked first, so a refused one throws before anything is sent.
 */
export async function readLatexAsset(cloud: Cloud, projectID: string, asset: StoredAsset, signal?: AbortSignal) {
  const url = latexAssetURL(asset.url, cloud.config.authURL, projectID)
  return latexAssetBytes(await send(cloud, url, { signal }, TIMEOUT_MS), asset.size)
}

export function latexAssetURL(value: unknown, origin: string | undefined, projectID: string) {
  const url = URL.parse(textOf(value))
  const trusted = URL.parse(origin ?? "")
  if (!url || !trusted) throw new Error("资源缺少可信存储地址")
  // These run on the parsed address, where "p1/../p2/a" has already become "p2/a" and fails the
  // prefix. The parser leaves an encoded slash, backslash or NUL in the path as it is, hence the
  // last condition.
  const isTrusted =
    url.protocol === "https:" &&
    url.origin === trusted.origin &&
    !(url.username || url.password || url.search || url.hash) &&
    url.pathname.startsWith(`/storage/v1/object/public/latex-assets/${projectID}/`) &&
    !/%(2f|5c|00)/i.test(url.pathname)
  if (!isTrusted) throw new Error("资源地址不属于当前项目的可信公开存储")
  return url.href
}

export async function latexAssetBytes(response: Response, expectedSize: unknown) {
  // A missing length counts as 0 and a malformed one as NaN. Both pass here, so the limit is
  // enforced again during the read.
  if (!response.ok || !response.body || Number(response.headers.get("content-length")) > MAX_BYTES) {
    discardBody(response)
    throw new Error("资源读取失败或超过32MB限制")
  }
  const bytes = await bytesOf(response, MAX_BYTES, "资源超过32MB限制")
  // The comparison is strict: a recorded "3" doesn't match three bytes. An empty file fails even
  // if the record states 0.
  if (bytes.length === 0 || bytes.length !== expectedSize) throw new Error("资源字节数与项目记录不一致")
  return { bytes, digest: createHash("sha256").update(bytes).digest("hex") }
}
