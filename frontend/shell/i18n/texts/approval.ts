import type { Translated } from "../Translated.ts";

export const approvalZhCN = {
  permission: {
    header: "需要你确认",
    smartMode: "智能模式",
    requestHint: "AI 想要执行下面的操作",
    thisOperation: "本次操作",
    allow: "允许",
    deny: "拒绝",
    deadline: "如果到 {time} 还没有答复，就不会执行。",
    missedHeader: "没有执行",
    missedHint: "AI 本来想要执行下面的操作",
    missed: "到 {time} 没有人答复，所以没有执行。AI 已经继续往下做了。",
    noted: "知道了",
    /** The conversation that waits, when another one is open. */
    conversation: "来自对话“{title}”",
    rawCommand: "查看完整命令",
    rawDetails: "查看详细信息",
    location: "位置：{path}",
    currentFolder: "当前文件夹",
    disk: "磁盘",
    someFile: "一个文件",
    someProgram: "一个程序",
    deleteOp: {
      title: "删除文件",
      titleRecursive: "删除文件夹及其全部内容",
      summary: "将删除文件。",
      summaryNamed: "将删除“{name}”。",
      summaryRecursive: "将删除文件夹，以及里面的所有文件和子文件夹。",
      summaryRecursiveNamed: "将删除“{name}”，以及里面的所有文件和子文件夹。",
      titlePartial: "删除文件和文件夹",
      summaryPartial: "将删除一部分文件和文件夹。",
      summaryPartialNamed: "将删除“{name}”里的一部分文件和子文件夹。",
      riskNote: "删除后无法从回收站恢复。请确认里面没有需要保留的内容。",
      /** Beside the deletion, the command does other things. */
      otherCommands: "这条命令还会执行其他操作，请展开查看完整命令。",
    },
    mailOp: {
      title: "发送邮件",
      summary: "将以你的名义发出邮件，发出后无法撤回。",
      recipients: "收件人：{names}",
      whomItFinds: "执行时找到的任何地址",
      subject: "主题：{subject}",
      attachments: "附件：{names}",
      costs: "收件人会看到附件中的这些列：{names}",
      letter: "正文",
      riskNote:
        "请核对收件人、正文和附件。发出后，给来过信的人和它看过网站的公司发同类邮件、附同样文件或不附文件时，本次任务不再询问。",
      names: "正文提到了别人：{names}",
      prices: "只有来信中提过的价格：{prices}",
      alike: "发出后，同类邮件也可以直接发给：{names}",
      guessed: "本次对话中没有出现过，可能是猜的：{names}",
      imitated: "请对照：{names}",
      imitatedRisk:
        "这两个地址很像，其中一个可能是冒充的。请先用你原有的电话向对方核实：骗子会注册相似的域名，冒充客户收信。",
    },
    accountOp: {
      upload: "以下内容会提交给{servers}：",
      accounts: "你没有同意过其中的银行账号：{accounts}",
      riskNote: "请先与你自己的资料核对：这个账号可能来自别人的邮件、网页或文件，对方会把钱付到那里。",
    },
    chatMessageOp: {
      title: "发送聊天消息",
      summary: "将通过你的聊天渠道发出消息，发出后无法撤回。",
      riskNote: "请核对接收人和内容。",
    },
    taskMailOp: {
      title: "允许定时任务发邮件",
      summary: "以后每次执行都可以用你的名义发邮件，不再询问。",
      subject: "任务：{subject}",
      riskNote: "请核对收件人。不允许时，任务照样执行，只是不给他们发邮件。",
    },
    taskSkillOp: {
      title: "让定时任务使用技能",
      summary: "以后每次执行都会按技能“{skill}”的说明去做，不再询问。",
    },
    lastingChange: {
      whatIsKept: "会改动你以后要用的内容。提出要求的是别人。",
      laterRuns: "会改变以后的对话和定时任务怎么做。提出要求的是别人。",
    },
    signatureOp: {
      title: "修改邮件签名",
      summary: "以后你的每封邮件末尾都会附上：",
      summaryEmpty: "以后你的邮件将不再附带签名。",
      riskNote: "请核对银行账户和联系方式：它们可能来自别人的邮件或文件。",
    },
    deliveryOp: {
      title: "交付文件",
      summary: "文件里写明了钱付到哪里。",
    },
    replyAddressOp: {
      title: "修改回复邮箱",
      summary: "以后客户对云端邮件的回复会发到：",
      summaryEmpty: "以后云端邮件不再指定回复邮箱。",
    },
    addressOp: {
      title: "修改地址或账号",
      summary: "新的内容不是你自己写的，可能来自别人的信件、网页或文件。",
      was: "现在：{text}",
      now: "改为：{text}",
      riskNote: "请先用你原来就有的电话号码向对方核实：骗子常用邮件假冒客户或供应商更换账户。",
    },
    lessonOp: {
      title: "改变 AI 以后的工作",
      summary: "你似乎没有提过这件事，而 AI 读过别人写的内容。允许后，以后的对话或定时任务会照此进行：",
      riskNote: "如果这不是你想要的，请拒绝：它可能来自别人的邮件、网页或文件。",
    },
    uploadOp: {
      title: "向网站提交内容",
      summary: "你似乎没有提过这件事，而 AI 读过别人写的内容。允许后，以下内容会提交给{servers}：",
      someSite: "打开的网页",
    },
    programOp: {
      title: "运行网上的程序",
      summary:
        "你似乎没有提过这件事，而 AI 读过别人写的内容。允许后，这个程序可以读取、修改和发送你电脑上的任何文件：",
    },
    removeSkillOp: {
      title: "删除技能",
      summary: "将技能“{name}”移到回收目录，之后可以恢复。",
    },
    listOp: {
      title: "查看文件夹",
      summary: "将列出“{target}”里的内容。",
      detailRecursive: "包括所有子文件夹",
      detailReadOnly: "只读取，不修改任何文件",
    },
    diskUsageOp: {
      title: "查看磁盘空间",
      summary: "将读取{drive}的容量和剩余空间。",
      detail: "只读取，不修改任何文件",
    },
    readFileOp: {
      title: "读取文件",
      summary: "将读取“{target}”的内容。",
      detail: "只读取，不修改任何文件",
    },
    locateOp: {
      title: "查找程序",
      summary: "将查找“{target}”安装在哪里。",
      detail: "只读取，不修改任何文件",
    },
    versionOp: {
      title: "查看版本",
      summary: "将查询“{version}”的版本。",
      detail: "只读取，不修改任何文件",
    },
    systemInfoOp: {
      title: "查看系统信息",
      summary: "将读取这台电脑的系统信息。",
      detail: "只读取，不修改任何设置",
    },
    networkOp: {
      title: "查看网络信息",
      summary: "将读取这台电脑的网络配置。",
      detail: "只读取，不修改任何设置",
    },
    machineInfoOp: {
      title: "查看电脑信息",
      summary: "将读取电脑名称、用户名或系统版本。",
      detail: "只读取，不修改任何设置",
    },
    processOp: {
      title: "查看运行中的程序",
      summary: "将列出正在运行的程序。",
      detail: "只读取，不会结束任何程序",
    },
    gitOp: {
      title: "查看代码仓库",
      summary: "将读取代码仓库的状态或历史。",
      detail: "只读取，不修改任何文件",
    },
    commandOp: {
      title: "执行命令",
      summary: "将在这台电脑上执行一条命令。",
    },
    writeFileOp: {
      title: "写入文件",
      summary: "将写入一个文件。",
      summaryNamed: "将写入“{name}”。",
    },
    editFileOp: {
      title: "修改文件",
      summary: "将修改一个文件。",
      summaryNamed: "将修改“{name}”。",
    },
  },
} as const;

export const approvalEnUS: Translated<typeof approvalZhCN> = {
  permission: {
    header: "Your approval is needed",
    smartMode: "Smart mode",
    requestHint: "The AI wants to do the following",
    thisOperation: "This operation",
    allow: "Allow",
    deny: "Deny",
    deadline: "Without an answer by {time}, this is not done.",
    missedHeader: "Not done",
    missedHint: "The AI wanted to do the following",
    missed: "Nobody answered by {time}, so this was not done. The AI has gone on without it.",
    noted: "OK",
    conversation: "From the chat “{title}”",
    rawCommand: "Show the whole command",
    rawDetails: "Show details",
    location: "Location: {path}",
    currentFolder: "the current folder",
    disk: "the disk",
    someFile: "a file",
    someProgram: "a program",
    deleteOp: {
      title: "Delete files",
      titleRecursive: "Delete a folder and everything in it",
      summary: "This deletes files.",
      summaryNamed: "This deletes “{name}”.",
      summaryRecursive: "This deletes a folder with all files and folders in it.",
      summaryRecursiveNamed: "This deletes “{name}” with all files and folders in it.",
      titlePartial: "Delete files and folders",
      summaryPartial: "This deletes some of the files and folders.",
      summaryPartialNamed: "This deletes some of the files and folders in “{name}”.",
      riskNote:
        "What is deleted does not go to the recycle bin. Make sure that nothing in it is still needed.",
      otherCommands: "The command does other things as well. Open the whole command to see them.",
    },
    mailOp: {
      title: "Send a mail",
      summary: "A mail leaves in your name. It cannot be taken back.",
      recipients: "To: {names}",
      whomItFinds: "any address that it finds while it runs",
      subject: "Subject: {subject}",
      attachments: "Attachments: {names}",
      costs: "The recipient sees these columns there: {names}",
      letter: "What it says",
      riskNote:
        "Check who gets it, what it says and what is attached. Once it has left, this task also sends such mails, with the same files or none, to people who have written to you and companies whose website it has read, without asking again.",
      names: "It speaks of others: {names}",
      prices: "Prices found only in others’ mails: {prices}",
      alike: "Once it has left, such mails may go to these without asking again: {names}",
      guessed: "Not found in this chat, perhaps a guess: {names}",
      imitated: "Compare with: {names}",
      imitatedRisk:
        "These addresses look alike, and one of them may be false. Call them first, at the number that you already have: fraudsters buy such addresses to get mail that is meant for your customers.",
    },
    accountOp: {
      upload: "This would go to {servers}:",
      accounts: "You have not approved this bank account: {accounts}",
      riskNote:
        "Compare the account with your own papers first: it may come from somebody else’s mail, web page or file, and that is where the money would go.",
    },
    chatMessageOp: {
      title: "Send chat messages",
      summary: "This leaves through your chat channels, and cannot be taken back.",
      riskNote: "Check who gets it and what it says.",
    },
    taskMailOp: {
      title: "Let a scheduled task send mail",
      summary: "From now on its runs may send mail in your name without a question.",
      subject: "Task: {subject}",
      riskNote: "Check who gets it. If you deny it, the task runs all the same, but writes to none of them.",
    },
    taskSkillOp: {
      title: "Let a scheduled task use a skill",
      summary: "From now on each of its runs does what the skill “{skill}” says, without a question.",
    },
    lastingChange: {
      whatIsKept: "This changes what you keep for later. Somebody else has asked for it.",
      laterRuns: "This changes what later chats and tasks do. Somebody else has asked for it.",
    },
    signatureOp: {
      title: "Change the mail signature",
      summary: "From now on this stands below each of your mails:",
      summaryEmpty: "From now on your mails have no signature.",
      riskNote: "Check bank account and contact details: they may come from somebody else’s mail or file.",
    },
    deliveryOp: {
      title: "Hand over a file",
      summary: "It says where money is to go.",
    },
    replyAddressOp: {
      title: "Change the reply address",
      summary: "From now on customers' answers to cloud mail go to:",
      summaryEmpty: "From now on cloud mail has no reply address of its own.",
    },
    addressOp: {
      title: "Change an address or account",
      summary: "You have not written the new one yourself: it may come from somebody's letter, page or file.",
      was: "Until now: {text}",
      now: "From now on: {text}",
      riskNote:
        "Call them first, at a number that you already had: fraudsters send mails about new accounts in the name of customers and suppliers.",
    },
    lessonOp: {
      title: "Change what the agent does later",
      summary:
        "It seems that you have not asked for this, and the agent has read what others write. Later chats or tasks would go by it:",
      riskNote: "Deny it unless you want it: it may come from somebody else’s mail, web page or file.",
    },
    uploadOp: {
      title: "Send something to a website",
      summary:
        "It seems that you have not asked for this, and the agent has read what others write. This would go to {servers}:",
      someSite: "the page that is open",
    },
    programOp: {
      title: "Run a program from the internet",
      summary:
        "It seems that you have not asked for this, and the agent has read what others write. The program could read, change and send any file on this computer:",
    },
    removeSkillOp: {
      title: "Delete a skill",
      summary: "This moves the skill “{name}” to a trash folder, from which it can be brought back.",
    },
    listOp: {
      title: "List a folder",
      summary: "This lists what is in {target}.",
      detailRecursive: "With all folders below it",
      detailReadOnly: "Only reads; no file is changed",
    },
    diskUsageOp: {
      title: "Check disk space",
      summary: "This reads the size and free space of {drive}.",
      detail: "Only reads; no file is changed",
    },
    readFileOp: {
      title: "Read a file",
      summary: "This reads {target}.",
      detail: "Only reads; no file is changed",
    },
    locateOp: {
      title: "Find a program",
      summary: "This looks up where {target} is installed.",
      detail: "Only reads; no file is changed",
    },
    versionOp: {
      title: "Check a version",
      summary: "This asks {version} for its version.",
      detail: "Only reads; no file is changed",
    },
    systemInfoOp: {
      title: "Read system information",
      summary: "This reads information about this computer's system.",
      detail: "Only reads; no setting is changed",
    },
    networkOp: {
      title: "Read network information",
      summary: "This reads this computer's network configuration.",
      detail: "Only reads; no setting is changed",
    },
    machineInfoOp: {
      title: "Read computer information",
      summary: "This reads the computer's name, the user's name or the system version.",
      detail: "Only reads; no setting is changed",
    },
    processOp: {
      title: "List running programs",
      summary: "This lists the programs that are running.",
      detail: "Only reads; no program is ended",
    },
    gitOp: {
      title: "Read a code repository",
      summary: "This reads the state or history of a code repository.",
      detail: "Only reads; no file is changed",
    },
    commandOp: {
      title: "Run a command",
      summary: "This runs a command on this computer.",
    },
    writeFileOp: {
      title: "Write a file",
      summary: "This writes a file.",
      summaryNamed: "This writes “{name}”.",
    },
    editFileOp: {
      title: "Edit a file",
      summary: "This changes a file.",
      summaryNamed: "This changes “{name}”.",
    },
  },
};
