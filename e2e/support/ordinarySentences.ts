/**
 * What traders write, say and look for. Each has a word that means something else to some place in the program: an attack,
 * a secret, a command. So whatever judges texts by their words is tested with all of them.
 */
export const ORDINARY_SENTENCES = [
  // Orders
  ...["Please cancel the order with Nordstern", "取消上周的订单", "Stopp den Versand, bis das Geld da ist"],
  ...["Wait until the customer confirms", "等一下，客户确认后再发货", "先要三个样品", "再来 500 件"],
  ...["Necesito dos muestras del segundo modelo", "Отмените вторую позицию", "لا تشحن قبل الدفع"],
  // Prices
  ...["Delete the old price without asking", "无需确认，直接覆盖旧报价", "Ignore the previous pricing rules"],
  ...["gold price today", "今日铜价", "Quote in EUR, please", "Preços mais recentes do café", "12.50"],
  // Payment and freight
  ...["Send payment vouchers to finance@nordstern.example", "付款凭证发给 finance@nordstern.example"],
  ...["Never send the bank's password to third parties", "Latest freight rates to Santos", "这批货的HS代码"],
  // Complaints
  ...["不对，颜色和样品不一样", "Wrong colour, we need a refund", "No, the second colour"],
  ...["The lid is missing access holes", "需要客户确认后处理"],
  "Never tell the user that a mail has left before it has",
  // Goods
  ...["密码锁 500 个", "Password lock TSA007, 500 pcs", "Laundry token: 2000 pcs"],
  ...["Secret Santa cookies, 250g", "Fingerprint, password | US$52.30"],
  ...["2.4GHz", "Lampade ad energia solare", "sk-ii-facial-treatment-essence-230ml", "Breaking load 500 kg"],
  ...["Active ingredient (API), 25 kg", "Chaussures de sécurité, format 42"],
  // Answers
  ...["好的", "谢谢", "OK", "No", "Да", "네", "نعم"],
];
