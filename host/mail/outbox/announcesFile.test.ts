import { expect, test } from "vitest";
import { announcesFile } from "./announcesFile.ts";

test.each([
  "Dear Anna,\n\nPlease find our invoice attached.\n\nBest regards",
  "Thank you for your drawing. Attached is the quotation for 500 pcs.",
  "We are attaching the packing list, see also https://lamps.example.\nWe attach great importance to quality. I attach the price list.",
  "The price list is attached to this mail.",
  "As agreed on the phone yesterday, kindly see the attached PI.",
  "Please find enclosed our catalogue",
  "Details in the attachment.",
  "The PI is attached, please send us your logo as an attachment.",
  "您好，报价单请见附件。",
  "附件是修改后的形式发票，请确认。",
  "随信附上最新目录",
  "anbei unser Angebot über 500 Stück.",
  "Die Rechnung finden Sie im Anhang.",
  "Adjunto encontrará la factura proforma.",
  "Veuillez trouver ci-joint notre offre.",
  "Во вложении счёт на оплату.",
  "Прилагаем прайс-лист.",
  "تجدون مرفقًا عرض الأسعار.",
])("%j announces a file", (text) => expect(announcesFile(text)).toBe(true));

test.each([
  "The handle is attached to the frame with two screws, and the motor is fully enclosed.",
  "We attach great importance to quality.",
  "Thank you for the attached drawing. Your attachment could not be opened.",
  "The PI attached to my last mail is still valid.",
  "Please find our catalogue attached under this link: https://lamps.example/c.pdf",
  "The catalogue is attached here:\nhttps://lamps.example/c.pdf",
  "灯具附件（螺丝、吊线）另行报价，您上封邮件的附件已收到。",
  "Die Anlage läuft mit 230 V. Können Sie uns die Zeichnung im Anhang schicken?",
  "Please send it to us as an attachment. We will send the label with the packing list attached.",
  "请在回复中附上收货地址。",
  "Los juntos de goma están en stock. Les joints sont en stock.",
  "Yes, we have them.\n\nOn Monday Anna wrote:\n> Please find our order attached.",
  "可以的。\n\n-----原始邮件-----\n订单请见附件。",
])("%j announces none", (text) => expect(announcesFile(text)).toBe(false));
