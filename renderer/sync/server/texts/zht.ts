import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/sync/server/texts/en.ts"

export default {
  "wsl.server.label": "WSL",
  "error.serverSDK.noServerAvailable": "沒有可用的伺服器",
  "error.chain.unknown": "未知的錯誤",
  "error.chain.unexpected": "伺服器發生意外的錯誤，在日誌中的編號是 {{ref}}。",
  "error.chain.diskFull": "磁碟空間不足，請騰出空間後重試。",
  "error.chain.busy": "助手還在工作，請等它結束後重試。",
  "error.chain.trustChanged": "這個資料夾的設定剛剛有了變化，請重新檢視。",
  "error.chain.unreachable": "無法連線到伺服器",
  "error.chain.configJsonInvalidAt": "設定檔 {{path}} 在第 {{line}} 行第 {{column}} 欄附近有語法錯誤",
  "error.chain.configInvalid": "設定檔 {{path}} 有誤",
  "error.chain.configInvalidWithMessage": "設定檔 {{path}} 有誤：{{message}}",
  "error.config.issue": "{{place}}：{{reason}}",
  "error.config.place": "第 {{line}} 行的 {{setting}}",
  "error.config.expected": "應為 {{values}}",
  "error.config.atLeast": "應為不小於 {{minimum}} 的數",
  "error.config.moreThan": "應為大於 {{minimum}} 的數",
  "error.config.wrongValue": "這裡不能用這個值",
  "error.config.is.missing": "缺少這一項",
  "error.config.is.repeated": "出現了兩次，只有最後一次有效",
  "error.config.type.text": "帶引號的文字",
  "error.config.type.number": "數字",
  "error.config.type.integer": "整數",
  "error.config.type.list": "清單 […]",
  "error.config.type.object": "物件 {…}",
  "error.chain.modelNotFound": "找不到模型：{{provider}}/{{model}}",
  "error.chain.didYouMean": "你要找的是不是：{{suggestions}}",
  "error.chain.checkConfig": "請檢查設定（kestrune.json）中的供應商和模型名稱",
  "error.chain.missingFolder": "找不到資料夾 {{path}}，它可能已被移動或重新命名。恢復原來的名稱和位置後，一切照常。",
  "error.chain.sessionGone": "找不到這個對話，它可能已被刪除。"
} satisfies Translation<typeof en>
