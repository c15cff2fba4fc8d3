// A plain PDF of titles and paragraphs. The Chinese font is a standard one, which PDF viewers provide: no font is embedded.

export interface Paragraph {
  text: string;
  size?: number;
}

/**
 * In points, the unit of PDF: an A4 page.
 */
const PAGE = { width: 595, height: 842, margin: 56 };
const SIZE = 11;
const LEADING = 1.7;

/**
 * In units of the font size. This must agree with the font's widths in `pdf`: 1000 by default, 500
 * for the Latin characters.
 */
const widthOf = (character: string) => (character > '\u2e7f' ? 1 : 0.5);

function wrap(text: string, size: number): string[] {
  // At size 11, (595 - 112) / 11 gives 43.9: 43 Chinese characters or 87 Latin ones.
  const room = (PAGE.width - 2 * PAGE.margin) / size;
  const lines: string[] = [];
  for (const paragraph of text.split('\n')) {
    let line = '';
    let used = 0;
    for (const character of paragraph) {
      if (used + widthOf(character) > room) {
        lines.push(line);
        [line, used] = ['', 0];
      }
      line += character;
      used += widthOf(character);
    }
    // Also runs for an empty paragraph, which so becomes a blank line.
    lines.push(line);
  }
  return lines;
}

/** Two bytes a character. Characters outside the basic plane are left out. */
function hex(text: string): string {
  // A character outside the basic plane has length 2. "A中" becomes 00414e2d.
  const characters = [...text].filter(({ length }) => length === 1);
  return characters.map((one) => one.charCodeAt(0).toString(16).padStart(4, '0')).join('');
}

function pagesOf(paragraphs: Paragraph[]): string[] {
  const pages: string[][] = [[]];
  // PDF measures from the bottom, so `y` falls. The first line at size 11 stands at 786 - 18.7 =
  // 767.3.
  let y = PAGE.height - PAGE.margin;
  for (const { text, size = SIZE } of paragraphs) {
    for (const line of wrap(text, size)) {
      y -= size * LEADING;
      if (y < PAGE.margin) {
        pages.push([]);
        y = PAGE.height - PAGE.margin - size * LEADING;
      }
      pages.at(-1)!.push(`/F1 ${size} Tf 1 0 0 1 ${PAGE.margin} ${y.toFixed(1)} Tm <${hex(line)}> Tj`);
    }
    y -= size * 0.6;
  }
  return pages.map((lines) => `BT\n${lines.join('\n')}\nET`);
}

export function pdf(paragraphs: Paragraph[]): Uint8Array {
  const pages = pagesOf(paragraphs);
  // Objects 1 to 5 are fixed. Each page then takes two numbers, itself and its content: 6 and 7, 8
  // and 9. A new fixed object must move this number.
  const first = 6;
  const kids = pages.map((_, index) => `${first + 2 * index} 0 R`).join(' ');
  const mediaBox = `[0 0 ${PAGE.width} ${PAGE.height}]`;
  const objects = [
    '<< /Type /Catalog /Pages 2 0 R >>',
    `<< /Type /Pages /Count ${pages.length} /Kids [${kids}] /MediaBox ${mediaBox} /Resources << /Font << /F1 3 0 R >> >> >>`,
    '<< /Type /Font /Subtype /Type0 /BaseFont /STSong-Light /Encoding /UniGB-UCS2-H /DescendantFonts [4 0 R] >>',
    '<< /Type /Font /Subtype /CIDFontType0 /BaseFont /STSong-Light'
      + ' /CIDSystemInfo << /Registry (Adobe) /Ordering (GB1) /Supplement 4 >> /DW 1000 /W [1 95 500] /FontDescriptor 5 0 R >>',
    '<< /Type /FontDescriptor /FontName /STSong-Light /Flags 6 /FontBBox [-25 -254 1000 880] /ItalicAngle 0'
      + ' /Ascent 880 /Descent -120 /CapHeight 880 /StemV 93 >>',
    ...pages.flatMap((content, index) => [
      `<< /Type /Page /Parent 2 0 R /Contents ${first + 1 + 2 * index} 0 R >>`,
      `<< /Length ${content.length} >>\nstream\n${content}\nendstream`,
    ]),
  ];
  // The file stays pure ASCII, since text is written as hex. Only so are string lengths also the
  // byte offsets that the table needs.
  let file = '%PDF-1.5\n';
  const places = objects.map((object, index) => {
    const place = file.length;
    file += `${index + 1} 0 obj\n${object}\nendobj\n`;
    return place;
  });
  const end = file.length;
  // Each entry must be exactly 20 bytes long, including the space before the line break.
  const entries = places.map((place) => `${String(place).padStart(10, '0')} 00000 n \n`).join('');
  // One more for the free entry 0.
  const count = places.length + 1;
  file += `xref\n0 ${count}\n0000000000 65535 f \n${entries}`;
  file += `trailer\n<< /Size ${count} /Root 1 0 R >>\nstartxref\n${end}\n%%EOF\n`;
  return new TextEncoder().encode(file);
}
