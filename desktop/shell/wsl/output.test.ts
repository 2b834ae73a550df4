/*
 * Checks how bytes from Windows programs become text, how a failure is reduced to one line, and
 * how the two tables of distributions are parsed. The samples mix languages and encodings, because
 * the parsers must rely on layout, not on words.
 */
import { expect, test } from "vitest"
import { decodeOutput, failureReason, parseInstalledDistros, parseOnlineDistros } from "#desktop/shell/wsl/output.ts"

const utf16 = (text: string) => Buffer.from(text, "utf16le")

// The long Chinese sentence has 18 byte pairs but only two zero bytes, from its line end. That is
// below the threshold of 6, so it is recognised only after the UTF-8 check fails.
test.each([
  ["UTF-16 with a mark", utf16("\uFEFFA"), "A"],
  ["Latin letters in UTF-16", utf16("NAME"), "NAME"],
  ["Chinese in UTF-16", utf16("参考的对象类型不支持尝试的操作。\r\n"), "参考的对象类型不支持尝试的操作。\r\n"],
  ["Chinese in UTF-8", Buffer.from("论文"), "论文"],
  ["a Chinese Windows' code page", Buffer.from("b2d9d7f7d2d1b1bbd3c3bba7c8a1cffb", "hex"), "操作已被用户取消"],
  ["three bytes", Buffer.from("yes"), "yes"],
  ["nothing", Buffer.alloc(0), ""]
])("%s can be read", (_, bytes, text) => expect(decodeOutput(bytes)).toBe(text))

// A proxy warning counts only if nothing else was printed.
test.each([
  ["  无法启动\r\n 错误代码: 1\r\n", "说明", "无法启动 错误代码: 1"],
  ["wsl: 检测到 localhost 代理配置\r\n", "磁盘已满", "磁盘已满"],
  ["wsl: 检测到 localhost 代理配置\r\n", "", "wsl: 检测到 localhost 代理配置"],
  ["", "\u001B[2J\u001B[1;31m下载失败\u001B[m\r\n", "下载失败"],
  ["", "", ""]
])("of the errors %j and the output %j, the reason is %j", (stderr, stdout, reason) =>
  expect(failureReason({ stdout, stderr })).toBe(reason)
)

test("the list of installed distributions is parsed in any language, and with any names", () => {
  // Single spaces belong to a name or state; two or more separate columns. The last sentence is
  // dropped because it doesn't end in a number.
  const list = `  NAME              STATE              VERSION
* Ubuntu-22.04      Running            2
  My Thesis Linux   Wird ausgeführt    2
  旧系统            已停止             1
适用于 Linux 的 Windows 子系统没有已安装的分发版。
`
  expect(parseInstalledDistros(list.replaceAll("\n", "\r\n"))).toEqual([
    { name: "Ubuntu-22.04", version: 2, isDefault: true },
    { name: "My Thesis Linux", version: 2, isDefault: false },
    { name: "旧系统", version: 1, isDefault: false }
  ])
})

test("sentences above the list of installable distributions are skipped", () => {
  const list = `The following is a list of valid distributions that can be installed.
Install using 'wsl.exe --install <Distro>'.

NAME            FRIENDLY NAME
Ubuntu-24.04    Ubuntu 24.04 LTS
`
  expect(parseOnlineDistros(list)).toEqual([{ name: "Ubuntu-24.04", label: "Ubuntu 24.04 LTS" }])
})
