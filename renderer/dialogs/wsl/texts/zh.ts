/*
 * Gives the Simplified Chinese wording for keys of the WSL texts, checked against the type of the
 * English object. Both imports are types and vanish at runtime, so this file does not load the
 * English sentences.
 */
import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "./en.ts"

/**
 * `satisfies` checks the object without widening it to `Translation`. Placeholders keep their
 * English names, as in `删除 {{distro}}`, because they are filled by name. The dialog's tests find
 * buttons and messages by these words: one expects the text of `openDistroOnce` to begin with
 * `先打开一次` and the distribution's name, so a new wording here needs the same change there.
 */
export default {
  "wsl.server.add": "添加 WSL 服务器",
  "wsl.server.starting": "正在启动…",
  "wsl.server.stopped": "没有运行",
  "wsl.server.start": "启动",
  "wsl.server.delete": "删除 {{distro}}",
  "wsl.onboarding.loading": "正在检查 WSL…",
  "wsl.onboarding.loadFailed": "无法读取 WSL 的状态。",
  "wsl.onboarding.installedDistros": "已安装的发行版",
  "wsl.onboarding.checkAgain": "重新检查",
  "wsl.onboarding.allDistrosAdded": "已安装的发行版都已添加",
  "wsl.onboarding.noDistros": "还没有安装发行版",
  "wsl.onboarding.needAnotherDistro": "需要其他发行版？",
  "wsl.onboarding.needAnotherDistroHint": "从在线列表中安装",
  "wsl.onboarding.installDistro": "安装发行版",
  "wsl.onboarding.searchDistros": "搜索发行版",
  "wsl.onboarding.noMatch": "没有匹配的发行版",
  "wsl.onboarding.distroStatus.unsupported": "不支持 WSL 1",
  "wsl.onboarding.distroStatus.missingTools": "需要 bash 和 curl，其中有一个没有安装",
  "wsl.onboarding.distroStatus.kestruneMissing": "这里还没有安装助手",
  "wsl.onboarding.distroStatus.ready": "可以添加",
  "wsl.onboarding.distroStatus.checking": "正在检查…",
  "wsl.onboarding.openDistroOnce": "先打开一次 {{distro}} 完成初始设置，再重新检查",
  "wsl.onboarding.installKestrune": "安装助手",
  "wsl.onboarding.updateKestrune": "更新助手",
  "wsl.onboarding.updatingKestrune": "正在安装助手…",
  "wsl.onboarding.adding": "正在添加…",
  "wsl.onboarding.restartRequired": "需要重启 Windows",
  "wsl.onboarding.windowsRestartRequired": "WSL 已安装，重启 Windows 后即可使用。",
  "wsl.onboarding.wslNotInstalled.title": "还没有安装 WSL",
  "wsl.onboarding.wslNotInstalled.description":
    "助手可以在这台电脑的 Linux 环境中工作，这需要 Windows 自带的 WSL。安装时 Windows 会请求你的许可。",
  "wsl.onboarding.wslUnavailable.title": "WSL 无法使用",
  "wsl.onboarding.wslUnavailable.description": "Windows 无法启动 WSL。请在系统中修复后重新检查。",
  "wsl.onboarding.installWsl": "安装 WSL"
} satisfies Translation<typeof en>
