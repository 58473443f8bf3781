export const browserFailures = {
  "browser.noPage": [
    "该地址没有打开新的页面：网站没有返回内容，或加载被中止",
    "This address opened no new page: the site sent nothing, or loading was stopped",
  ],
  "browser.noTab": [
    "没有可打开开发者工具的浏览器标签",
    "There is no web page to open the developer tools for",
  ],
  "browser.onlyWebAddresses": [
    "Tavo 独立浏览器仅支持 HTTP/HTTPS 地址",
    "The browser window opens http and https addresses only",
  ],
} as const;
