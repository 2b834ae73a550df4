#!/usr/bin/env node
// Runs between the desktop host and its browser, and records the size of the largest message on their pipe.

import { spawn } from "node:child_process"
import { createReadStream, createWriteStream, writeFileSync } from "node:fs"

const args = process.argv.slice(2)
const profile = args.find((arg) => arg.startsWith("--user-data-dir="))?.replace(/^.*?=/, "")
const browser = spawn(process.env.MEASURED_BROWSER, args, { stdio: ["ignore", "ignore", "inherit", "pipe", "pipe"] })
browser.on("exit", (code) => process.exit(code ?? 1))
let largest = 0

/**
 * A zero byte ends each message, and a message may span chunks, so size carries over between
 * calls. The chunks "ab", zero, "cde" and then "f", zero hold messages of 2 and 3 + 1 = 4 bytes.
 */
function pass(from, to) {
  let size = 0
  from.on("data", (chunk) => {
    let start = 0
    for (let end; (end = chunk.indexOf(0, start)) >= 0; start = end + 1) {
      size += end - start
      if (size > largest) writeFileSync(`${profile}/largest-message`, String((largest = size)))
      size = 0
    }
    size += chunk.length - start
  })
  // An error event without a listener would throw and end this process.
  for (const stream of [from, to]) stream.on("error", () => {})
  from.pipe(to)
}

pass(createReadStream("", { fd: 3 }), browser.stdio[3])
pass(browser.stdio[4], createWriteStream("", { fd: 4 }))
