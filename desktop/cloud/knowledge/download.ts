// Gets signed download addresses. They work without a token, so none is sent with the download.

import { optionalText, recordOf } from "#common/json.ts"
import type { CallOptions } from "#desktop/cloud/capability/call.ts"
import { request } from "#desktop/cloud/request/request.ts"
import { signedInUser } from "#desktop/cloud/session/guard.ts"
import type { Cloud } from "#desktop/cloud/settings.ts"

/** Returns the address of a document in one of the account's knowledge bases. */
export async function downloadURL(cloud: Cloud, kb_id: string, doc_id: string, type: string, options?: CallOptions) {
  const payload = { kb_id, doc_id, download_type: type }
  const answer = await request(cloud, "POST", "/knowledgebase/doc/download", { ...options, payload })
  return addressOf(answer, "Quorvel未返回文件下载地址", "Quorvel返回了无效下载地址")
}

/** Returns the address of a search result, if the service confirms that it can be downloaded. */
export async function publicDownloadURL(cloud: Cloud, identifier: string, options: CallOptions = {}) {
  // oxlint-disable-next-line no-control-regex -- They are what it looks for.
  if (!identifier.trim() || identifier.length > 1000 || /[\x00-\x1f]/.test(identifier))
    throw new Error("请使用检索回执中的原始 identifier，不要猜测文档编号")
  options.signal?.throwIfAborted()
  const userID = await signedInUser(cloud, options.userID)
  const available = await request(cloud, "POST", "/public-kb/download-availability", {
    ...options,
    payload: { identifiers: [identifier] }
  })
  const items = recordOf(recordOf(available)["items"])
  const item = Object.hasOwn(items, identifier) ? recordOf(items[identifier]) : {}
  if (item["public_download_available"] !== true)
    throw new Error("该基础库文献尚未确认可下载 PDF；未申请下载链接，不要猜测个人文档 ID 或重复下载")
  await signedInUser(cloud, userID, "账号已切换，未申请下载链接")
  const answer = await request(cloud, "POST", "/public-kb/download", { ...options, payload: { identifier } })
  return addressOf(answer, "Quorvel未返回基础库 PDF 下载地址", "基础库 PDF 下载地址无效")
}

function addressOf(answer: unknown, missing: string, invalid: string) {
  const { signedURL, signedUrl, url } = recordOf(answer)
  const address = optionalText(optionalText(answer) ?? signedURL ?? signedUrl ?? url)
  if (!address) throw new Error(missing)
  const { protocol, username, password, href } = URL.parse(address) ?? {}
  if (protocol !== "https:" || username || password || !href) throw new Error(invalid)
  return href
}
