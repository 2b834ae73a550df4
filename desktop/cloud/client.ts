// The client of the cloud. Its operations are functions of a `Cloud` in their own files; this is where they are bound.

import { billingAudit } from "./billing/audit.ts"
import { coinHistory } from "./billing/history.ts"
import { sessionBilling } from "./billing/session.ts"
import { usage } from "./billing/usage.ts"
import { readLatexAsset } from "./capability/asset.ts"
import { ecosystem, ecosystemFile } from "./capability/call.ts"
import { modelFetch } from "./gateway/fetch.ts"
import { modelPrices, models } from "./gateway/models.ts"
import { download, request } from "./request/request.ts"
import { send } from "./request/send.ts"
import { adopt, load, logout, status } from "./session/saved.ts"
import { login } from "./session/tokens.ts"
import { type Cloud, type CloudSettings, endpoint } from "./settings.ts"

export class QuorvelClient implements Cloud {
  readonly config: Cloud["config"]
  readonly backend: string
  lastActive = 0

  constructor(config: CloudSettings & { fetch?: typeof fetch }) {
    this.config = { ...config, fetch: config.fetch ?? fetch }
    this.backend = endpoint(config.backend)
  }

  readonly load = bind(this, load)
  readonly status = bind(this, status)
  readonly adopt = bind(this, adopt)
  readonly login = bind(this, login)
  readonly logout = bind(this, logout)

  readonly send = bind(this, send)
  readonly request = bind(this, request)
  readonly download = bind(this, download)

  readonly ecosystem = bind(this, ecosystem)
  readonly ecosystemFile = bind(this, ecosystemFile)
  readonly readLatexAsset = bind(this, readLatexAsset)

  readonly modelFetch = bind(this, modelFetch)
  readonly models = bind(this, models)
  readonly modelPrices = bind(this, modelPrices)

  readonly usage = bind(this, usage)
  readonly coinHistory = bind(this, coinHistory)
  readonly billingAudit = bind(this, billingAudit)
  readonly sessionBilling = bind(this, sessionBilling)
}

function bind<Input extends unknown[], Result>(cloud: Cloud, operation: (cloud: Cloud, ...input: Input) => Result) {
  return (...input: Input) => operation(cloud, ...input)
}
