import { expect, onTestFinished, test, vi } from "vitest"
import { parseRegistryExport } from "#common/node/windows-registry.ts"

/** Writes a path with variables as `reg export` does, which breaks the lines after 80 characters. */
function expandable(path: string) {
  const bytes = Buffer.from(`${path}\0`, "utf16le").toString("hex").match(/../g)!
  return `hex(2):${bytes.join(",").replace(/(.{60}),/g, "$1,\\\r\n  ")}`
}

test("folders that OneDrive or the user has moved are found in the registry", () => {
  vi.stubEnv("USERPROFILE", "C:\\Users\\王 小明")
  onTestFinished(() => void vi.unstubAllEnvs())
  const text = [
    "\uFEFFWindows Registry Editor Version 5.00",
    "",
    "[HKEY_CURRENT_USER\\Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\User Shell Folders]",
    `"Personal"=${expandable("%USERPROFILE%\\OneDrive - 清华大学\\文档")}`,
    `"{374DE290-123F-4565-9164-39C4925E467B}"="D:\\\\下载"`,
    ""
  ].join("\r\n")
  expect(parseRegistryExport(text)).toEqual({
    Personal: "C:\\Users\\王 小明\\OneDrive - 清华大学\\文档",
    "{374DE290-123F-4565-9164-39C4925E467B}": "D:\\下载"
  })
})
