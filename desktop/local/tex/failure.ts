// Why a job has failed, in words that tell the user what to do about it.

import { storageFailure } from "../http/error.ts"

/** Its message is shown as it is. */
export class CompileFailure extends Error {}

/** Without the recommended fonts, hyperref fails under XeLaTeX. */
export const DEBIAN_TEX_PACKAGES = [
  "texlive-xetex",
  "texlive-lang-chinese",
  "texlive-fonts-recommended",
  "lmodern",
  "bubblewrap"
]

const INSTALL_TEX: Partial<Record<NodeJS.Platform, string>> = {
  darwin: "请安装 MacTeX",
  win32: "请安装 TeX Live"
}
const INSTALL_ON_LINUX = `请安装 TeX Live（Debian、Ubuntu：sudo apt-get install --no-install-recommends ${DEBIAN_TEX_PACKAGES.join(" ")}）`

export const FAILURES = {
  noEngine: (engine: string) =>
    `这台电脑上没有找到 ${engine}。${INSTALL_TEX[process.platform] ?? INSTALL_ON_LINUX}，然后重新打开应用。`,
  noTool: (tool: string) => `这份文档需要 ${tool}，但这台电脑上没有找到。请安装 ${tool} 后重新编译。`,
  noMainFile: (path: string) => `主文件 ${path} 不存在。请从回收站恢复它，或把另一个 .tex 文件设为主文件。`,
  mainFileName: (path: string) => `主文件的名称不能包含 $ \` % ~ ^，请重命名：${path}`,
  nameWithBlank: (name: string) =>
    `BibTeX 不能读取名称中有空格的文件：${name}。请重命名它，并同时修改 \\include 或 \\bibliography 中的名称。`,
  noConverter: "无法转换 EPS 图片。请安装 Ghostscript，或把图片转为 PDF 后再插入。",
  postScript: (path: string) => `pdfLaTeX 在这里不能插入 EPS 图片：${path}。请把它转为 PDF，或改用 XeLaTeX。`,
  noPages: "文档没有任何内容，因此没有生成 PDF。",
  stopped: (program: string) => `${program} 异常退出，详情见编译日志。`,
  tooLong: (limitMs: number) => `编译超时：${limitMs / 1000} 秒后仍未结束，已停止。请检查文档中是否有死循环。`,
  tooLarge: "编译写出的文件过大，已停止。请检查文档中是否有死循环。",
  diskFull: "磁盘空间不足，无法完成编译。请清理磁盘后重新编译。",
  unexpected: "编译未能完成，详情见应用日志。"
}

export function failureMessage(error: unknown) {
  if (error instanceof CompileFailure) return error.message
  console.error("Compiling failed", error)
  const code = error instanceof Error && "code" in error ? error.code : undefined
  return code === "ENOSPC" || code === "EDQUOT" || storageFailure(error) ? FAILURES.diskFull : FAILURES.unexpected
}
