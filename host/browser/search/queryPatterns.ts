// Patterns that guess from a query's words which engines suit it. They need not be complete, since the agent can name
// scene and region itself.

const abroad =
  "海外|国外|境外|全球|外国|欧洲|欧盟|北美|南美|拉美|中东|东南亚|非洲|日本|韩国|朝鲜|俄罗斯|美国|加拿大|墨西哥|巴西|智利|阿根廷|英国|德国|法国|意大利|西班牙|荷兰|波兰|土耳其|印度|越南|泰国|马来西亚|新加坡|菲律宾|巴基斯坦|孟加拉|哈萨克斯坦|沙特|阿联酋|迪拜|以色列|埃及|尼日利亚|肯尼亚|南非|澳大利亚|新西兰";

/**
 * "Latest" and "today" don't mean news: price lists, tariffs and the dates of fairs are on ordinary pages. The agent can
 * ask for news itself.
 */
export const NEWS_QUERY = /新闻|快讯|ニュース|速報|뉴스|속보|новост|\b(news|headlines?)\b/iu;

export const COMPANY_QUERY =
  /采购商|进口商|(海外|国外|境外)(公司|企业|客户|买家|供应商|经销商|分销商|批发商)|\b(importers?|exporters?|buyers?|distributors?|wholesalers?|suppliers?|manufacturers?|resellers?|trading compan(y|ies))\b/iu;

export const TECHNICAL_QUERY =
  /报错|源码|源代码|接口文档|开发文档|\b(sdk|npm|pip|python|javascript|typescript|node\.?js|github|docker|kubernetes|regex|stack ?trace|source code|changelog)\b/iu;

/** A query in Chinese goes to Chinese engines, unless it names another country. */
export const CHINA_QUERY = new RegExp(
  `中国|国内|大陆|1688|淘宝|天猫|京东|拼多多|^(?!.*(?:${abroad}|[\\p{Script=Hiragana}\\p{Script=Katakana}\\p{Script=Hangul}])).*\\p{Script=Han}`,
  "su",
);

export const JAPAN_QUERY =
  /日本|东京|大阪|[\p{Script=Hiragana}\p{Script=Katakana}]|\b(japan|japanese|tokyo|osaka)\b/iu;

export const KOREA_QUERY = /韩国|首尔|釜山|\p{Script=Hangul}|\b(south korea|korean?|seoul|busan)\b/iu;

export const RUSSIA_QUERY = /俄罗斯|俄语|莫斯科|\p{Script=Cyrillic}|\b(russian?|moscow)\b/iu;
