const YES =
  /^(?:\[语音\] )?(?:(?:yes|yeah|yep|ok|okay|sure|please|send|send it|do it|go ahead|confirm|ja|嗯|(?:账[号户]|地址|价格|金额|数量|内容|都)?(?:对|没错)的?|好[的吧啊]?|可以[的了啊]?|行[的吧啊]?|没问题|发[送吧]?|确认|同意|是的?|👍|👌|\[(?:OK|强)\])\p{Emoji_Modifier}?[\s.,!。，！]*)+(?:thanks|thank you|谢谢)?[\s.!。！]*$/iu;

/** Whoever says more may mean something else. */
export function meansYes(words: string): boolean {
  return YES.test(words);
}
