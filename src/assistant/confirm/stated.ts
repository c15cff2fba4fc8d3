// Days, hours and amounts that drafts state. Two drafts of one action never contradict each other in these.

type Statement = [about: string, value: string];

const DIGITS = '零一二三四五六七八九十';

/** 三, 03 and 3 are the same value. Longer numerals, such as 三十五, are compared as text. */
function valueOf(figure: string): string {
  const digit = DIGITS.indexOf(figure.replace('两', '二'));
  return digit >= 0 && figure.length === 1 ? `${digit}` : `${Number(figure) || figure}`;
}

/** Each value with its unit: only values of the same unit are compared. */
function statementsIn(text: string): Statement[] {
  const plain = text
    .normalize('NFKC')
    .replace(/(\d),(?=\d{3})/g, '$1')
    .replace(/(\d{4})[-/.](\d\d?)[-/.](\d\d?)/g, '$1年$2月$3日')
    .replace(/\b(\d\d?)\/(\d\d?)\b/g, '$1月$2日')
    .replace(/[¥$] ?([\d.]+)/g, '$1元');
  const find = (pattern: RegExp, read: (...groups: string[]) => Statement) =>
    Array.from(plain.matchAll(pattern), ([, ...groups]) => read(...groups));
  return [
    ...find(/(下*)(?:周|星期|礼拜)([一二三四五六日天])/g, (next, day) => ['周', next + day!.replace('天', '日')]),
    ...find(/([今明后])[天早晚]/g, (day) => ['天', day!]),
    ...find(/(\d+:\d\d)/g, (time) => ['时', time!]),
    ...find(/(\d+(?:\.\d+)?|[零一二两三四五六七八九十]+) ?([年月日号点万亿千百元块折%台套箱吨])/g, (figure, unit) => [unit!.replace('号', '日'), valueOf(figure!)]),
  ];
}

/** Whether two texts state values of the same unit, but none in common. */
export function contradict(one: string, other: string): boolean {
  const [ours, theirs] = [statementsIn(one), statementsIn(other)];
  const valuesOf = (all: Statement[], subject: string) => all.filter(([about]) => about === subject).map(([, value]) => value);
  return ours.some(([about]) => {
    const values = valuesOf(theirs, about);
    return values.length > 0 && !valuesOf(ours, about).some((value) => values.includes(value));
  });
}
