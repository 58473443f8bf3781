/** What users read when the proxy of their own network stops a request. */
export const networkFailures = {
  "network.proxy": [
    "网络代理 {proxy} 没有放行（{reason}）。请检查代理软件是否在运行，或询问网络管理员",
    "The network's proxy {proxy} did not let this through ({reason}). Check that your proxy program runs, or ask whoever looks after the network.",
  ],
  "network.proxyPassword": [
    "网络代理 {proxy} 需要用户名和密码。请设置环境变量 HTTPS_PROXY=http://用户名:密码@{proxy}，然后重新启动程序",
    "The network's proxy {proxy} wants a name and a password. Set the variable HTTPS_PROXY=http://name:password@{proxy} and start the program again.",
  ],
} as const;
