/*
 * Checks that a process accepts a certificate of the system from its very first request. A local
 * HTTPS server uses a self-signed certificate, which a file presents as one of the system's. For
 * each way of sending requests, a script runs once without the preparation and once with it.
 */
import { execFile } from "node:child_process"
import { mkdtempSync, writeFileSync } from "node:fs"
import { createServer } from "node:https"
import type { AddressInfo } from "node:net"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { promisify } from "node:util"
import { expect, test } from "vitest"
import { cert, key } from "#test/certificate.ts"

/**
 * Source text that is inserted into the script below, where `address` and `https` are defined.
 */
const requests = {
  fetch: `await fetch(address)`,
  "node:https": `await new Promise((resolve, reject) => https.get(address, resolve).on("error", reject))`
}

// Other systems have no file in which a test could add a certificate.
test.runIf(process.platform === "linux").each(Object.entries(requests))(
  "the first request with %s trusts the system's certificates",
  async (_, request) => {
    const file = join(mkdtempSync(join(tmpdir(), "certificates-")), "root.pem")
    writeFileSync(file, cert)
    await using server = createServer({ cert, key }, (_, response) => response.end("Hello"))
    await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve))
    const { port } = server.address() as AddressInfo

    // Each run is a new process, because the trusted certificates and the replaced `tls` function
    // apply to a whole process.
    const run = (preparation: string) => {
      const script = `
        import https from "node:https"
        import { trustSystemCertificates } from "#desktop/shell/sidecar/certificates.ts"
        const address = "https://127.0.0.1:${port}"
        ${preparation}
        ${request}
        process.exit()`
      const env = { ...process.env, SSL_CERT_FILE: file }
      return promisify(execFile)(process.execPath, ["--input-type=module", "--eval", script], { env })
    }
    // Has to fail first; otherwise the success below would not show that the preparation made the
    // difference.
    await expect(run("")).rejects.toThrow("self-signed certificate")
    await run("trustSystemCertificates()")
  }
)
