import { homedir } from "node:os"
import { assert, it } from "vitest"
import { removeRelativeFolders } from "#common/node/search-path.ts"

it.each<[platform: NodeJS.Platform, name: string, value: string, expected: string]>([
  ["linux", "LD_LIBRARY_PATH", "/usr/local/cuda/lib64:", "/usr/local/cuda/lib64"],
  ["linux", "LD_LIBRARY_PATH", ":/b;;/a::lib", "/b:/a"],
  ["darwin", "DYLD_FALLBACK_LIBRARY_PATH", "/opt/lib:.", "/opt/lib"],
  ["linux", "PATH", ".:/usr/bin:../bin:/bin", "/usr/bin:/bin"],
  ["darwin", "PATH", ".", "/usr/bin:/bin"],
  ["linux", "PYTHONPATH", ":", ""],
  [process.platform, "R_LIBS_USER", "~/R/4.2", `${homedir()}/R/4.2`],
  ["linux", "TEXINPUTS", ".:~/texmf//:", ".:~/texmf//:"],
  ["linux", "NO_PROXY", "::1,a", "::1,a"],
  ["win32", "Path", String.raw`.;C:\Windows;;"D:\论文 工具";C:bin`, String.raw`C:\Windows;"D:\论文 工具"`]
])("on %s, %s=%s becomes %j", (platform, name, value, expected) => {
  const environment = { [name]: value }
  removeRelativeFolders(environment, platform)
  assert.deepStrictEqual(environment, { [name]: expected })
})
