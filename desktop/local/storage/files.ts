// Signed addresses of stored files. They work without a bearer token, which an <img> can't send.

import { LOCAL_BACKEND } from "#common/product.ts"
import { HttpError } from "#desktop/local/http/error.ts"
import { publicRoute } from "#desktop/local/http/route.ts"
import type { Key } from "#desktop/local/storage/key.ts"

export type FileAddresses = ReturnType<typeof createFileAddresses>

type Bucket = "latex-assets" | "latex-output" | "knowledge-originals" | "knowledge-texts"

/** `name` may contain "/". */
interface FileName {
  id: string
  name: string
}

const PREFIX = "/storage/v1/object/public"

export function createFileAddresses(key: Key) {
  const contentOf = (bucket: Bucket, { id, name }: FileName) => JSON.stringify([bucket, id, name])

  return {
    address(bucket: Bucket, file: FileName) {
      const segments = [bucket, file.id, key.sign("file", contentOf(bucket, file)), ...file.name.split("/")]
      return `${LOCAL_BACKEND}${PREFIX}/${segments.map(encodeURIComponent).join("/")}`
    },

    /** The route for a bucket's files. The blob has the content type; one from `fs.openAsBlob` is streamed. */
    route: (bucket: Bucket, read: (file: FileName) => Blob | undefined | Promise<Blob | undefined>) =>
      publicRoute("GET", `${PREFIX}/${bucket}/{id}/{signature}/{*name}`, async ({ params }) => {
        const { signature, ...file } = params
        const blob = key.verify("file", contentOf(bucket, file), signature) ? await read(file) : undefined
        if (!blob) throw new HttpError("not_found", "No such file")
        // The client treats JSON responses as errors.
        const type = blob.type === "" || blob.type.includes("application/json") ? "application/octet-stream" : blob.type
        return new Response(blob, { headers: { "content-type": type, "content-length": String(blob.size) } })
      })
  }
}
