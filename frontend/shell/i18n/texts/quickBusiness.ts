import type { Translated } from "../Translated.ts";

/** The tasks that the welcome page suggests. The user replaces the words in brackets with his own. */
export const quickBusinessZhCN = {
  domesticActionLabels: {
    meeting: "整理会议",
    report: "写报告",
    spreadsheet: "处理表格",
    customerReply: "回复客户",
    plan: "做计划",
    contract: "审合同",
  },
  tasks: {
    findBuyers: [
      {
        title: "按产品和国家找采购商",
        prompt:
          "帮我在【国家】找 10 家采购【产品】的进口商或批发商，列出公司、主营产品、网站和公开联系方式，并说明为什么值得联系。",
      },
      {
        title: "判断一家公司是否值得开发",
        prompt:
          "请调查这家公司：【公司名或网站】。概括它的主营产品、规模、采购可能性和风险，并给出下一步建议。",
      },
      {
        title: "写出理想客户画像",
        prompt:
          "我们的产品是【产品】，主要卖点是【卖点】。请写出理想海外客户的画像：行业、规模、采购岗位、关注点，以及适合的搜索关键词。",
      },
    ],
    customsData: [
      {
        title: "从海关数据里找重点买家",
        prompt: "请分析我附上的海关数据表，按采购额和采购频率找出最值得开发的 20 个买家，并另存为一张表。",
      },
      {
        title: "看一个市场的进口趋势",
        prompt:
          "请根据我附上的数据，分析【国家】近 12 个月【产品或 HS 编码】的进口趋势、主要来源国和价格变化。",
      },
      {
        title: "确认产品的 HS 编码",
        prompt:
          "我的产品是【产品名称、材质、用途】。请给出可能的 HS 编码，说明判断依据，并列出需要向报关行确认的点。",
      },
    ],
    coldEmail: [
      {
        title: "给新客户写开发信",
        prompt:
          "请给【公司名】的采购负责人写一封英文开发信：我们生产【产品】，优势是【优势】。120 词以内，附 3 个标题，并给出中文对照。",
      },
      {
        title: "写一组开发信和跟进信",
        prompt:
          "请为【产品】写一组 4 封英文开发信，间隔 3、7、14 天发送。每封角度不同，结尾只提一个明确的请求。",
      },
      {
        title: "改进我的开发信",
        prompt: "请改进下面这封开发信，让它更短、更像真人写的，并说明改了什么：\n\n",
      },
    ],
    followUp: [
      {
        title: "跟进没有回复的客户",
        prompt:
          "客户【公司名】收到报价后【天数】天没有回复。请写一封英文跟进邮件，提供一个新的理由让对方回复，语气不催促。",
      },
      {
        title: "唤醒老客户",
        prompt:
          "老客户【公司名】上次下单是【时间】，买的是【产品】。请写一封英文邮件重新建立联系，并建议可以推荐的新品。",
      },
      {
        title: "总结沟通记录",
        prompt: "请根据我附上的往来邮件，总结客户的需求、顾虑、已答应的事项和下一步，并列出待办。",
      },
    ],
    quoteReply: [
      {
        title: "回复询盘并报价",
        prompt:
          "请根据下面的询盘写一封英文回复，包含报价、起订量、交期和付款方式；缺少的信息请列出来问我：\n\n",
      },
      {
        title: "应对客户压价",
        prompt: "客户要求降价【百分比】。我们的底线是【底线】。请给出 3 种有条件的让步方案，并写出英文回复。",
      },
      {
        title: "制作报价单",
        prompt:
          "请制作一份报价单表格，包含型号、规格、单价、数量、总价、贸易条款和有效期。产品信息如下：\n\n",
      },
    ],
    exhibition: [
      {
        title: "制定参展计划",
        prompt: "我们将参加【展会名称和日期】。请制定从现在到展后两周的准备清单，标明时间和负责人。",
      },
      {
        title: "写展前邀约邮件",
        prompt: "请写一封英文邮件，邀请客户到【展会】的【展位号】见面，并提供 3 个可选时间。",
      },
      {
        title: "整理展会客户",
        prompt: "请把我附上的展会名片和记录整理成表格，按意向高低分级，并为每一级写一封跟进邮件。",
      },
    ],
    meeting: [
      {
        title: "整理会议纪要",
        prompt: "请把下面的会议记录整理成纪要：结论、待办事项、负责人和截止时间：\n\n",
      },
      {
        title: "准备会议议程",
        prompt: "请为主题是【主题】的会议准备议程，时长【时长】，并列出需要提前准备的资料。",
      },
    ],
    report: [
      {
        title: "写工作周报",
        prompt: "请根据下面的要点写一份本周工作周报，突出结果和下周计划：\n\n",
      },
      {
        title: "把资料写成汇报",
        prompt: "请阅读我附上的资料，写一份给管理层看的汇报，先说结论，再列依据和建议。",
      },
    ],
    spreadsheet: [
      {
        title: "汇总多张表格",
        prompt: "请把我附上的几张表格合并成一张，统一列名、去掉重复，并说明做了哪些处理。",
      },
      {
        title: "找出数据里的问题",
        prompt: "请检查我附上的表格，找出异常值、缺失和前后矛盾的地方，并给出修改建议。",
      },
    ],
    customerReply: [
      {
        title: "回复客户投诉",
        prompt: "请回复下面的客户投诉，先表示理解，再说明处理办法和时间，不作无法保证的承诺：\n\n",
      },
      {
        title: "写产品介绍",
        prompt: "请为【产品】写一段给客户看的介绍，200 字以内，突出三个最重要的好处。",
      },
    ],
    plan: [
      {
        title: "拆解一个目标",
        prompt: "我的目标是【目标】，期限是【期限】。请拆成每周可以完成的步骤，并指出最大的风险。",
      },
      {
        title: "策划一次活动",
        prompt: "请为【活动】写一份方案，包含流程、分工、物料和预算表，预算上限是【金额】。",
      },
    ],
    contract: [
      {
        title: "找出合同风险",
        prompt: "请阅读我附上的合同，列出对我方不利或含糊的条款，并给出修改建议。",
      },
      {
        title: "概括合同要点",
        prompt: "请概括我附上的合同：双方义务、金额、付款时间、违约责任和重要日期。",
      },
    ],
  },
} as const;

export const quickBusinessEnUS: Translated<typeof quickBusinessZhCN> = {
  domesticActionLabels: {
    meeting: "Sum up meetings",
    report: "Write reports",
    spreadsheet: "Work on spreadsheets",
    customerReply: "Answer customers",
    plan: "Make plans",
    contract: "Check contracts",
  },
  tasks: {
    findBuyers: [
      {
        title: "Find buyers by product and country",
        prompt:
          "Find 10 importers or wholesalers in [country] that buy [product]. List company, main products, web site and public contacts, and say why each is worth a message.",
      },
      {
        title: "Check whether a company is worth it",
        prompt:
          "Look into this company: [name or web site]. Sum up what it sells, its size, how likely it is to buy from us and the risks, and suggest the next step.",
      },
      {
        title: "Describe the ideal customer",
        prompt:
          "We make [product]; its main strengths are [strengths]. Describe the ideal customer abroad: industry, size, who decides, what they care about, and good search words.",
      },
    ],
    customsData: [
      {
        title: "Find the buyers that matter",
        prompt:
          "Go through the customs data that I attach. Find the 20 buyers most worth approaching by volume and frequency, and save them as a new spreadsheet.",
      },
      {
        title: "See how a market is moving",
        prompt:
          "From the data that I attach, describe how [country]'s imports of [product or HS code] have changed over the last 12 months: main origins and prices.",
      },
      {
        title: "Find a product's HS code",
        prompt:
          "My product is [name, material, use]. Name the likely HS codes, explain why, and list what I should confirm with a customs broker.",
      },
    ],
    coldEmail: [
      {
        title: "Write to a new customer",
        prompt:
          "Write a first email to the purchasing manager of [company]. We make [product]; our strength is [strength]. At most 120 words, with 3 subject lines.",
      },
      {
        title: "Write a series of emails",
        prompt:
          "Write a series of 4 emails about [product], to be sent after 3, 7 and 14 days. Each takes another angle and ends with one clear request.",
      },
      {
        title: "Improve my email",
        prompt: "Make this email shorter and more natural, and say what you changed:\n\n",
      },
    ],
    followUp: [
      {
        title: "Remind a silent customer",
        prompt:
          "[Company] has not answered our quotation for [number] days. Write a follow-up that gives them a new reason to answer, without pushing.",
      },
      {
        title: "Win back an old customer",
        prompt:
          "[Company] last ordered [product] in [month]. Write an email that gets us talking again, and suggest new products to offer.",
      },
      {
        title: "Sum up what was said",
        prompt:
          "From the emails that I attach, sum up what the customer needs and worries about, what we promised and what comes next, with a list of tasks.",
      },
    ],
    quoteReply: [
      {
        title: "Answer an inquiry with a quote",
        prompt:
          "Answer this inquiry with price, minimum order, delivery time and payment terms. Ask me for whatever is missing:\n\n",
      },
      {
        title: "Deal with a price request",
        prompt:
          "A customer asks for [percent] off. Our limit is [limit]. Suggest 3 concessions, each tied to a condition, and write the answer.",
      },
      {
        title: "Make a quotation",
        prompt:
          "Make a quotation spreadsheet with model, specification, unit price, quantity, total, trade term and validity. The products are:\n\n",
      },
    ],
    exhibition: [
      {
        title: "Plan a trade fair",
        prompt:
          "We will exhibit at [fair and date]. Make a checklist from now until two weeks after the fair, with dates and who is responsible.",
      },
      {
        title: "Invite customers to the stand",
        prompt:
          "Write an email that invites customers to meet us at [fair], stand [number], and offers 3 times to choose from.",
      },
      {
        title: "Sort the contacts afterwards",
        prompt:
          "Turn the business cards and notes that I attach into a spreadsheet, sorted by interest, and write a follow-up email for each level.",
      },
    ],
    meeting: [
      {
        title: "Write the minutes",
        prompt: "Turn these notes into minutes with decisions, tasks, owners and dates:\n\n",
      },
      {
        title: "Prepare an agenda",
        prompt:
          "Prepare an agenda for a meeting about [subject] that takes [length], and list what has to be ready before it.",
      },
    ],
    report: [
      {
        title: "Write a weekly report",
        prompt:
          "Write this week's report from the points below, with results first and next week's plan:\n\n",
      },
      {
        title: "Turn material into a briefing",
        prompt:
          "Read the material that I attach and write a briefing for management: the conclusion first, then reasons and advice.",
      },
    ],
    spreadsheet: [
      {
        title: "Merge several spreadsheets",
        prompt:
          "Merge the spreadsheets that I attach into one. Use the same column names, remove duplicates, and say what you did.",
      },
      {
        title: "Find mistakes in the data",
        prompt:
          "Check the spreadsheet that I attach for unusual values, gaps and contradictions, and suggest corrections.",
      },
    ],
    customerReply: [
      {
        title: "Answer a complaint",
        prompt:
          "Answer this complaint. Show understanding first, then say what we will do and when. Promise nothing that we cannot keep:\n\n",
      },
      {
        title: "Describe a product",
        prompt:
          "Write a description of [product] for customers, at most 150 words, with its three most important benefits.",
      },
    ],
    plan: [
      {
        title: "Break down a goal",
        prompt: "My goal is [goal], by [date]. Break it down into weekly steps, and name the biggest risk.",
      },
      {
        title: "Plan an event",
        prompt:
          "Write a plan for [event] with schedule, tasks, material and a budget table. The budget is at most [amount].",
      },
    ],
    contract: [
      {
        title: "Find the risks",
        prompt:
          "Read the contract that I attach. List terms that are unclear or bad for us, and suggest better ones.",
      },
      {
        title: "Sum up a contract",
        prompt:
          "Sum up the contract that I attach: duties of both sides, amounts, payment dates, penalties and important dates.",
      },
    ],
  },
};
