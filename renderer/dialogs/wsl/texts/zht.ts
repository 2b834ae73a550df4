/*
 * Gives the Traditional Chinese wording for the same WSL keys as the Simplified file, again
 * checked against the type of the English object and with imports that exist for the type checker
 * alone.
 */
import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "./en.ts"

/**
 * The wording is its own and no character-by-character conversion: a restart is `重新啟動` here but
 * `重启` in the Simplified file, and adding is `新增` instead of `添加`. The text of `ready` says that
 * the distribution can be added, so it shares its verb with `wsl.server.add`; change the two
 * together. `{{distro}}` must stay as it is, because the name is put in at that mark.
 */
export default {
  "wsl.server.add": "新增 WSL 伺服器",
  "wsl.server.starting": "正在啟動…",
  "wsl.server.stopped": "未執行",
  "wsl.server.start": "啟動",
  "wsl.server.delete": "刪除 {{distro}}",
  "wsl.onboarding.loading": "正在檢查 WSL…",
  "wsl.onboarding.loadFailed": "無法讀取 WSL 的狀態。",
  "wsl.onboarding.installedDistros": "已安裝的發行版",
  "wsl.onboarding.checkAgain": "重新檢查",
  "wsl.onboarding.allDistrosAdded": "已安裝的發行版都已新增",
  "wsl.onboarding.noDistros": "尚未安裝發行版",
  "wsl.onboarding.needAnotherDistro": "需要其他發行版？",
  "wsl.onboarding.needAnotherDistroHint": "從線上清單安裝",
  "wsl.onboarding.installDistro": "安裝發行版",
  "wsl.onboarding.searchDistros": "搜尋發行版",
  "wsl.onboarding.noMatch": "沒有符合的發行版",
  "wsl.onboarding.distroStatus.unsupported": "不支援 WSL 1",
  "wsl.onboarding.distroStatus.missingTools": "需要 bash 和 curl，其中有一個尚未安裝",
  "wsl.onboarding.distroStatus.kestruneMissing": "這裡尚未安裝助手",
  "wsl.onboarding.distroStatus.ready": "可以新增",
  "wsl.onboarding.distroStatus.checking": "正在檢查…",
  "wsl.onboarding.openDistroOnce": "先開啟一次 {{distro}} 完成初始設定，再重新檢查",
  "wsl.onboarding.installKestrune": "安裝助手",
  "wsl.onboarding.updateKestrune": "更新助手",
  "wsl.onboarding.updatingKestrune": "正在安裝助手…",
  "wsl.onboarding.adding": "正在新增…",
  "wsl.onboarding.restartRequired": "需要重新啟動 Windows",
  "wsl.onboarding.windowsRestartRequired": "WSL 已安裝，重新啟動 Windows 後即可使用。",
  "wsl.onboarding.wslNotInstalled.title": "尚未安裝 WSL",
  "wsl.onboarding.wslNotInstalled.description":
    "助手可以在這台電腦的 Linux 環境中工作，這需要 Windows 內建的 WSL。安裝時 Windows 會請求你的許可。",
  "wsl.onboarding.wslUnavailable.title": "WSL 無法使用",
  "wsl.onboarding.wslUnavailable.description": "Windows 無法啟動 WSL。請在系統中修復後重新檢查。",
  "wsl.onboarding.installWsl": "安裝 WSL"
} satisfies Translation<typeof en>
