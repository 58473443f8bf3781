import { makeRawSchema } from "../../../runtime/loop/inputSchema.ts";
import { reachesNothing } from "../../../runtime/loop/Reach.ts";
import type { BackendToolSpec } from "../../agent/tools/BackendToolSpec.ts";
import { clean } from "../database/values.ts";
import { countryCodeOf } from "../rules/countries.ts";
import type { TavoForeignTradeHttpGateway } from "./TavoForeignTradeHttpGateway.ts";

const text = (description?: string) => ({ type: "string", description });
const whole = (minimum: number, maximum: number, description?: string) => ({
  type: "integer",
  minimum,
  maximum,
  description,
});
const texts = (maxItems: number, description: string) => ({
  type: "array",
  items: { type: "string" },
  minItems: 1,
  maxItems,
  description,
});

const PLATFORM = {
  type: "string",
  enum: ["linkedin", "facebook", "twitter", "instagram"],
  description: "社媒平台",
};
const PERIOD = { StartDate: text("开始日期 YYYY-MM-DD"), EndDate: text("结束日期 YYYY-MM-DD") };

/** Replaces countries' names, which models often write, by codes: the services find nothing for the names. */
function withCountryCodes(input: Record<string, unknown>): Record<string, unknown> {
  return Object.fromEntries(
    Object.entries(input).map(([name, value]) =>
      /countrytag$/i.test(name) ? [name, countryCodeOf(clean(value))?.toLowerCase() ?? value] : [name, value],
    ),
  );
}

/** The agent's tools for finding buyers. Each returns what its service answers. */
export class ForeignTradeToolGroup {
  readonly #gateway: TavoForeignTradeHttpGateway;

  constructor(gateway: TavoForeignTradeHttpGateway) {
    this.#gateway = gateway;
  }

  createSpecs(): BackendToolSpec[] {
    return [...this.#searchTools(), ...this.#customsTools(), ...this.#lookupTools()];
  }

  #searchTools(): BackendToolSpec[] {
    const gateway = this.#gateway;
    return [
      {
        name: "tavo_search_pro",
        description:
          "搜索外贸潜在客户企业，支持按产品关键词、企业名称和国家筛选。自动翻页并返回全部匹配企业（最多 300 家，可用 maxResults 调整），无需手动翻页；limit 仅控制每页大小。",
        parameters: makeRawSchema({
          ProductName: text("产品关键词，如 furniture / solar panel"),
          CompanyName: text("企业名称，用于精确匹配"),
          CountryTag: text("国家二字码，小写，如 us / de / jp"),
          limit: whole(1, 100, "每页大小，默认 50；自动翻页会合并所有页"),
          maxResults: whole(1, 500, "最多返回企业数，默认 300"),
        }),
        reach: reachesNothing,
        execute: (input, signal) => gateway.searchPro(withCountryCodes(input), signal),
      },
      {
        name: "tavo_map_pro",
        description: "按经纬度和关键词搜索周边企业，适合开发指定城市或区域的本地买家。",
        parameters: makeRawSchema(
          {
            keyword: text("当地语言或英文关键词，如 furniture store"),
            lat: { type: "number", description: "目标城市纬度" },
            lng: { type: "number", description: "目标城市经度" },
            location: text("目标地区名称，如 New York / 纽约；仅用于线索任务归档和后续筛选，强烈建议填写"),
          },
          ["keyword", "lat", "lng"],
        ),
        reach: reachesNothing,
        execute: (input, signal) => gateway.mapPro(input, signal),
      },
      {
        name: "tavo_sns_search",
        description: "通过关键词在指定社媒平台搜索企业主页。",
        parameters: makeRawSchema({ keyword: text("搜索关键词，建议使用英文"), socialMediaType: PLATFORM }, [
          "keyword",
          "socialMediaType",
        ]),
        reach: reachesNothing,
        execute: (input, signal) => gateway.snsSearch(input, signal),
      },
    ];
  }

  #customsTools(): BackendToolSpec[] {
    const ask =
      (path: string, timeoutMs: number): BackendToolSpec["execute"] =>
      (input, signal) =>
        this.#gateway.customs(path, withCountryCodes(input), timeoutMs, signal);
    return [
      {
        name: "query_hs_product",
        description:
          "查询 HS 编码或产品名称的海关数据。dataarea: 1概览、2采购商、3供应商分层、4供应国、5趋势、6明细。",
        parameters: makeRawSchema(
          {
            dataarea: whole(1, 6),
            hs_code_product: text("HS 编码或中文产品名称"),
            importercountrytag: text(),
            salescountrytag: text(),
            origincountrytag: text(),
            ...PERIOD,
            matchTypeProductDesc: whole(0, 1),
            tradetype: whole(0, 1),
          },
          ["dataarea", "hs_code_product", "StartDate", "EndDate"],
        ),
        reach: reachesNothing,
        execute: ask("queryHsCodeProductSkill", 20_000),
      },
      {
        name: "query_importer",
        description: "查询指定采购商的海关数据。dataarea: 1概览、2行为、3供应商、4产品、5明细。",
        parameters: makeRawSchema(
          { dataarea: whole(1, 5), importer: text("采购商名称"), importercountrytag: text(), ...PERIOD },
          ["dataarea", "importer", "StartDate", "EndDate"],
        ),
        reach: reachesNothing,
        execute: ask("queryImporterSkill", 20_000),
      },
      {
        name: "query_exporter",
        description: "查询指定供应商的海关数据。dataarea: 1概览、2时间、3采购商、4HS编码、5趋势。",
        parameters: makeRawSchema(
          {
            dataarea: whole(1, 5),
            exporter: text("供应商或出口商名称"),
            salescountrytag: text("出口国代码，如 cn"),
            ...PERIOD,
          },
          ["dataarea", "exporter", "salescountrytag", "StartDate", "EndDate"],
        ),
        reach: reachesNothing,
        execute: ask("queryExporterSkill", 20_000),
      },
      {
        name: "query_recent_trade",
        description: "查询指定进口国最近 20 条交易记录。",
        parameters: makeRawSchema({ importercountrytag: text("进口国代码，小写如 us / de / jp") }, [
          "importercountrytag",
        ]),
        reach: reachesNothing,
        execute: ask("queryLast20Record", 20_000),
      },
      {
        name: "query_trade_intelligence",
        description: "贸易情报分析。支持按公司、产品或国家维度统计年度贸易数据。",
        parameters: makeRawSchema(
          {
            dataType: whole(1, 3, "统计方式: 1=按公司, 2=按产品, 3=按国家"),
            importercountrytag: text("进口国代码"),
            salescountrytag: text("出口国代码"),
            importer: text("公司名称（dataType=1 时必填）"),
            productdesc: text("产品描述（dataType=2 或 3 时必填）"),
            year: { type: "integer", description: "统计年份，默认当前年份" },
            matchTypeProductDesc: whole(0, 1, "匹配模式: 0=模糊, 1=精准"),
            StatisticsByImporterOrExporter: whole(0, 1, "统计对象: 0=采购商, 1=供应商"),
            tradetype: whole(0, 1, "贸易类型: 0=进口, 1=出口"),
          },
          ["dataType"],
        ),
        reach: reachesNothing,
        execute: ask("TradeIntelligenceAnalysis", 25_000),
      },
      {
        name: "query_shipping",
        description: "查询航运信息，包括提单详情和物流运输信息。支持按产品、HS编码、进出口商搜索。",
        parameters: makeRawSchema({
          RecordType: { ...text("贸易类型: Import(进口,默认), Export(出口)"), enum: ["Import", "Export"] },
          Product_Desc: text("产品描述"),
          HS_Code: text("HS编码，前缀匹配"),
          Importer: text("进口商名称"),
          Exporter: text("出口商名称"),
        }),
        reach: reachesNothing,
        execute: ask("queryShippingInfo", 25_000),
      },
    ];
  }

  #lookupTools(): BackendToolSpec[] {
    const gateway = this.#gateway;
    return [
      {
        name: "contact_by_company",
        description:
          "按企业全称查询企业资料与公开的决策人线索。仅用于已获授权的合规商业研究；名称相近的结果须先核验企业身份。",
        parameters: makeRawSchema({ companyName: text("企业名称") }, ["companyName"]),
        reach: reachesNothing,
        execute: ({ companyName }, signal) => gateway.contactByCompany(clean(companyName), signal),
      },
      {
        name: "extract_contacts",
        description:
          "批量抓取公开企业网页并提取电话、邮箱和社媒主页。仅访问公网 HTTP/HTTPS 地址，自动阻止本机和内网地址。",
        parameters: makeRawSchema(
          {
            urls: texts(200, "企业官网 URL，最多 200 个"),
            concurrency: whole(1, 12, "并发数，默认 6，最大 12"),
          },
          ["urls"],
        ),
        reach: reachesNothing,
        execute: (input, signal) => gateway.extractContacts(input, signal),
      },
      {
        name: "contact_by_domain",
        description:
          "按单个企业域名查询企业资料与公开决策人线索。兼容旧调用；底层使用 Kontiq 的批量流式域名接口。",
        parameters: makeRawSchema({ domain: text("企业域名或官网 URL，如 example.com") }, ["domain"]),
        reach: reachesNothing,
        execute: ({ domain }, signal) => gateway.contactByDomains([clean(domain)], signal),
      },
      {
        name: "contact_by_domains",
        description:
          "按多个企业域名批量查询企业资料与公开决策人线索。最多 10 个域名，按服务端流式结果逐项返回。",
        parameters: makeRawSchema({ domains: texts(10, "企业域名或官网 URL 列表，最多 10 个") }, ["domains"]),
        reach: reachesNothing,
        execute: ({ domains }, signal) =>
          gateway.contactByDomains(Array.isArray(domains) ? domains.map(clean) : [], signal),
      },
      {
        name: "contact_by_linkedin",
        description: "按 LinkedIn 企业 universalName 查询企业资料与公开决策人线索。",
        parameters: makeRawSchema({ universalName: text("LinkedIn 企业主页 URL 中的 universalName") }, [
          "universalName",
        ]),
        reach: reachesNothing,
        execute: ({ universalName }, signal) => gateway.contactByLinkedIn(clean(universalName), signal),
      },
      {
        name: "sns_domain_query",
        description: "通过企业域名反查 LinkedIn、Facebook、Twitter 或 Instagram 官方主页。",
        parameters: makeRawSchema(
          { domain: text("企业域名"), companyName: text("企业名称，可辅助匹配"), socialMediaType: PLATFORM },
          ["domain", "socialMediaType"],
        ),
        reach: reachesNothing,
        execute: (input, signal) => gateway.snsDomainQuery(input, signal),
      },
    ];
  }
}
