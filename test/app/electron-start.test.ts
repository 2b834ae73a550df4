// How `npm start` copes with problems of Electron. A script replaces its binary.

import { spawn } from "node:child_process"
import { once } from "node:events"
import { existsSync, readFileSync, writeFileSync } from "node:fs"
import { createServer } from "node:http"
import type { AddressInfo } from "node:net"
import { delimiter, join } from "node:path"
import { text } from "node:stream/consumers"
import { pathToFileURL } from "node:url"
import { expect, onTestFinished, test } from "vitest"
import { findBrowser } from "#desktop/host/machine.ts"
import { SETTINGS_STORE } from "#desktop/shell/storage/store/store.ts"
import { extract } from "#scripts/desktop/unpack-electron.ts"
import { fixtureFolder, openFixture } from "#test/app/host/fixture.ts"
import { scratchFolder } from "#test/scratch.ts"
import { startApp } from "#test/window.ts"
import { zipOf } from "#test/zip.ts"

const root = join(import.meta.dirname, "../..")

function playElectron(script: string) {
  const folder = scratchFolder(
    {
      "dist/electron": `#!/bin/sh\n${script}`,
      "dist/chrome-sandbox": "",
      browser: `#!/bin/sh\nexec '${findBrowser()}' --headless=new "$@"`
    },
    0o755
  )
  const env = {
    ELECTRON_OVERRIDE_DIST_PATH: join(folder, "dist"),
    DESKTOP_HOST_BROWSER: join(folder, "browser"),
    // Pretends that this computer has a display.
    DESKTOP_HOST: "",
    DESKTOP_HOST_HEADLESS: "",
    DISPLAY: ":0",
    WAYLAND_DISPLAY: "wayland-0",
    LC_ALL: "zh_CN.UTF-8"
  }
  const choice = () => existsSync(join(folder, "chosen.txt")) && readFileSync(join(folder, "chosen.txt"), "utf8")
  return { folder, env, choice }
}

const isVersion = `[ "$1" = --version ] || [ "$2" = --version ]`

test.runIf(process.platform === "linux").for([
  {
    how: "is refused its sandbox",
    script:
      "echo 'FATAL: The SUID sandbox helper binary was found, but is not configured correctly.' >&2; kill -TRAP $$",
    told: /sudo chown root:root '(.*)\/chrome-sandbox'\n +sudo chmod 4755 '\1\/chrome-sandbox'/,
    // This failure must not be remembered: the next start tries Electron again.
    kept: false
  },
  {
    how: "tells its version but dies with the app",
    script: `${isVersion} && exit; echo 'GPU process is not usable' >&2; kill -SEGV $$`,
    told: /GPU process is not usable\n.*没有打开窗口.*\n.*改用已安装的浏览器/,
    kept: "chromium"
  }
])("where Electron $how, the user is told so and gets a window of the installed browser", async (given) => {
  const { env, choice } = playElectron(given.script)
  await using app = await openFixture({ env })
  expect(await app.main(({ window }) => window.webContents.getURL())).toBe("mq://renderer/index.html")
  expect(app.output()).toMatch(given.told)
  expect(choice()).toBe(given.kept)
})

test.runIf(process.platform === "linux")(
  "once Electron has shown a window, later starts use it; it gets the display protocol as a switch, and one signal for one Ctrl+C",
  async () => {
    const { folder, env, choice } = playElectron(`${isVersion} && exit
      echo "$@"
      trap 'echo interrupted' INT
      : > "$QUORVEL_SHOWN_FILE"
      while [ ! -e "$0.end" ]; do sleep 0.1; done`)
    const userData = scratchFolder({ [SETTINGS_STORE]: '{"displayBackend":"wayland"}' })
    await using app = await startApp({ app: fixtureFolder, userData, env })
    await app.until("the choice", 20_000, () => choice() || undefined)
    expect(choice()).toBe("electron")
    expect(app.output()).toContain("--ozone-platform=wayland")

    // One Ctrl+C causes two signals: the terminal signals the whole group, and npm forwards its own.
    app.signal("SIGINT")
    await app.until("the signal", 20_000, () => app.output().includes("interrupted") || undefined)
    app.signal("SIGINT")
    writeFileSync(join(folder, "dist/electron.end"), "")
    expect((await app.ended).code).toBe(0)
    expect(app.output().match(/interrupted/g)).toHaveLength(1)
  }
)

test.runIf(process.platform === "linux")(
  "if the installed browser refuses the window, the pages are served to any other",
  async () => {
    const { folder, env } = playElectron("")
    const refusing = `#!/bin/sh\nexec '${findBrowser()}' --headless=new "$@" --disable-features=IsolatedWebAppDevMode`
    writeFileSync(join(folder, "browser"), refusing)
    const script = `
      const { openDesktop } = await import(${JSON.stringify(join(root, "scripts/desktop/open.ts"))})
      const { run } = await import(${JSON.stringify(join(root, "scripts/run.ts"))})
      const servePages = () => run(process.execPath, ["-e", "console.log('served'); process.exit(7)"])
      process.exit(await openDesktop(process.argv.slice(1), { folder: ${JSON.stringify(fixtureFolder)}, servePages }))`
    const command = [process.execPath, "--input-type=module", "-e", script, "--"]
    await using app = await startApp({ command, env: { ...env, DESKTOP_HOST: "chromium" } })
    expect((await app.ended).code).toBe(7)
    expect(app.output()).toMatch(/^served$/m)
  }
)

test("on Windows, where Electron gets no signal, Ctrl+C closes the channel to the app", async () => {
  const app = `process.on("disconnect", () => process.exit(7)); console.log("open")`
  const script = `
    Object.defineProperty(process, "platform", { value: "win32" })
    const { run } = await import(${JSON.stringify(pathToFileURL(join(root, "scripts/run.ts")))})
    const stdio = ["ignore", "inherit", "inherit", "ipc"]
    process.exit(await run(process.execPath, ["-e", ${JSON.stringify(app)}], { stdio }).ended)`
  const start = spawn(process.execPath, ["--input-type=module", "-e", script], { stdio: ["ignore", "pipe", "inherit"] })
  start.stdout.once("data", () => start.kill("SIGINT"))
  expect(await once(start, "exit")).toEqual([7, null])
})

test("a download of Electron that would take hours is given up for the installed browser", async () => {
  const mirror = createServer((_, response) => {
    response.writeHead(200, { "content-length": 100_000_000 })
    const sending = setInterval(() => response.write(Buffer.alloc(10_000)), 500)
    response.on("close", () => clearInterval(sending))
  }).listen(0, "127.0.0.1")
  onTestFinished(() => void mirror.close().closeAllConnections())
  await once(mirror, "listening")

  const env = {
    ...process.env,
    DESKTOP_HOST: "",
    ELECTRON_MIRROR: `http://127.0.0.1:${(mirror.address() as AddressInfo).port}/`,
    // Another platform, whose binary can't be installed here already.
    ELECTRON_INSTALL_PLATFORM: process.platform === "win32" ? "linux" : "win32",
    XDG_CACHE_HOME: scratchFolder(),
    LC_ALL: "C"
  }
  const script = join(root, "scripts/desktop/fetch-electron.ts")
  const fetching = spawn(process.execPath, [script], { env, stdio: ["ignore", "ignore", "pipe"] })
  const [told, [code]] = await Promise.all([text(fetching.stderr), once(fetching, "exit")])
  expect(told).toMatch(/^The download would take \d+ more minutes\.$/m)
  expect(code).toBe(1)
})

test("a Mac with Apple's processor gets the Electron that fits an x64 Node and its packages", async () => {
  const requests: (string | undefined)[] = []
  const mirror = createServer((request, response) => {
    requests.push(request.url)
    response.writeHead(404).end()
  }).listen(0, "127.0.0.1")
  onTestFinished(() => void mirror.close())
  await once(mirror, "listening")

  const folder = scratchFolder(
    {
      "mac.mjs": `for (const [name, value] of Object.entries({ platform: "darwin", arch: "x64" }))
        Object.defineProperty(process, name, { value })`,
      // Tells that this process is translated for Apple's processor.
      sysctl: "#!/bin/sh\necho 1"
    },
    0o755
  )
  const env = {
    ...process.env,
    PATH: `${folder}${delimiter}${process.env["PATH"]}`,
    ELECTRON_MIRROR: `http://127.0.0.1:${(mirror.address() as AddressInfo).port}/`,
    XDG_CACHE_HOME: folder
  }
  const args = [
    "--import",
    pathToFileURL(join(folder, "mac.mjs")).href,
    join(root, "scripts/desktop/fetch-electron.ts")
  ]
  await once(spawn(process.execPath, args, { env, stdio: "ignore" }), "exit")
  expect(requests).toEqual([expect.stringMatching(/-darwin-x64\.zip$/)])
})

test.runIf(existsSync("/etc/debian_version") && process.getuid?.() === 0)(
  "while the system installs its updates, the start waits for them and says so",
  async () => {
    const folder = scratchFolder(
      {
        "apt-get": `#!/bin/sh
          [ "$1" = update ] && exit
          [ -e "$0.tried" ] && { : > "\${0%/*}/chromium"; exit; }
          : > "$0.tried"
          echo 'E: Unable to acquire the dpkg frontend lock (/var/lib/dpkg/lock-frontend)' >&2; exit 100`
      },
      0o755
    )
    const env = { PATH: folder, LC_ALL: "C" }
    const script = join(root, "scripts/system-packages.ts")
    const providing = spawn(process.execPath, [script], { env, stdio: ["ignore", "ignore", "pipe"] })
    const [told, [code]] = await Promise.all([text(providing.stderr), once(providing, "exit")])
    expect(told).toContain("The system is installing updates. Waiting for it")
    expect(told).not.toContain("lock-frontend")
    expect(code).toBe(0)
  }
)

test("for Windows, the program itself unpacks Electron", async () => {
  const files = { "electron.exe": "MZ", "locales/": "", "locales/zh-CN.pak": "中文", "resources/空": "" }
  const folder = scratchFolder()
  writeFileSync(join(folder, "electron.zip"), await zipOf(files))
  await extract(join(folder, "electron.zip"), { dir: join(folder, "dist") })
  for (const name of ["electron.exe", "locales/zh-CN.pak", "resources/空"] as const)
    expect(readFileSync(join(folder, "dist", name), "utf8")).toBe(files[name])
})
