#!/bin/sh
# Writes the sample documents beside it anew. Needs LibreOffice (Writer, Calc, Impress), Chromium, a Chinese font and
# ReportLab.
set -e
samples=$(cd "$(dirname "$0")" && pwd)
work=$(mktemp -d)
trap 'rm -rf "$work"' EXIT
cd "$work"
convert() { soffice "-env:UserInstallation=file://$work/profile" --headless "$@" >/dev/null; }
flat() {
  printf '<?xml version="1.0" encoding="UTF-8"?><office:document office:version="1.2" xmlns:dc="http://purl.org/dc/elements/1.1/"'
  for name in office text drawing:draw svg-compatible:svg; do
    printf ' xmlns:%s="urn:oasis:names:tc:opendocument:xmlns:%s:1.0"' "${name#*:}" "${name%:*}"
  done
  printf ' office:mimetype="application/vnd.oasis.opendocument.%s"><office:body><office:%s>%s</office:%s></office:body></office:document>' "$1" "$1" "$2" "$1"
}

cat > quote.html <<'EOF'
<html><head><meta charset="utf-8"></head><body>
<h1>不锈钢保温杯报价单</h1>
<p>汉堡客户确认首批订单数量为 12,000 只，离岸单价 3.85 美元。</p>
<p>Payment terms: 30% deposit &amp; balance before shipment.</p>
<table><tr><td>型号</td><td>容量</td></tr><tr><td>TB-500</td><td>500ml</td></tr></table>
</body></html>
EOF
convert --infilter="HTML (StarWriter)" --convert-to "docx:MS Word 2007 XML" quote.html
convert --convert-to pdf quote.docx
convert --convert-to rtf quote.docx

cat > prices.csv <<'EOF'
产品,备注,单价,交货日期
保温杯,,3.85,2026-03-15
玻璃水壶,"双层,带""茶漏""",6.4,2026-04-02
EOF
convert --infilter="CSV:44,34,76" --convert-to xlsx prices.csv
convert --convert-to xls prices.xlsx

slide() { printf '<draw:page><draw:frame svg:width="20cm" svg:height="5cm"><draw:text-box>%s</draw:text-box></draw:frame></draw:page>' "$1"; }
flat presentation "$(slide '<text:p>春季广交会总结<text:line-break/>收到询盘 86 个</text:p>')<draw:page/>$(slide '<text:p>下一步：寄样给 14 位买家</text:p>')" > talk.fodp
convert --convert-to pptx talk.fodp

change='<office:change-info><dc:creator>Li</dc:creator><dc:date>2026-03-01T10:00:00</dc:date></office:change-info>'
flat text "<text:tracked-changes><text:changed-region text:id=\"old\"><text:deletion>$change<text:p>120</text:p></text:deletion></text:changed-region><text:changed-region text:id=\"new\"><text:insertion>$change</text:insertion></text:changed-region></text:tracked-changes><text:p>每箱运费 <text:change text:change-id=\"old\"/><text:change-start text:change-id=\"new\"/>135<text:change-end text:change-id=\"new\"/> 元，见第 <text:page-number>1</text:page-number> 页。</text:p>" > tracked.fodt
convert --convert-to docx tracked.fodt

cat > printed.html <<'EOF'
<meta charset="utf-8"><style>body { font: 16px "Noto Sans CJK SC"; width: 200px } td { padding: 0 12px }</style>
<p>付款方式为十个自然日内付款，客户在十个自然日内付款为付款方式，在个自然日内付款</p>
<table><tr><td>客户<td>付款</tr><tr><td>自然<td>10</tr></table>
EOF
chromium --headless --no-sandbox --no-pdf-header-footer --print-to-pdf=printed.pdf printed.html

/usr/bin/python3 - <<'EOF'
from reportlab.pdfbase import pdfmetrics
from reportlab.pdfbase.cidfonts import UnicodeCIDFont
from reportlab.pdfgen.canvas import Canvas

pdfmetrics.registerFont(UnicodeCIDFont("STSong-Light"))
bare = Canvas("fontNotEmbedded.pdf")
bare.setFont("STSong-Light", 14)
bare.drawString(72, 720, "装箱单：共 480 箱，毛重 7,920 公斤。")
bare.save()
scan = Canvas("scan.pdf")
scan.rect(72, 72, 400, 600, fill=1)
scan.save()
EOF

cp quote.docx quote.pdf printed.pdf quote.rtf prices.xlsx prices.xls talk.pptx tracked.docx fontNotEmbedded.pdf scan.pdf "$samples"
