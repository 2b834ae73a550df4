// `net.request`: the older sibling of `net.fetch`, which the update client still uses.

import http from "node:http"
import https from "node:https"

type Options = http.RequestOptions & Pick<Electron.ClientRequestConstructorOptions, "redirect" | "session">

/** Node's own request has the same events, except that it hands a redirect over as the answer that it is. */
export const request = ({ session: _, redirect: __, ...options }: Options) =>
  (options.protocol === "http:" ? http : https).request(options)
