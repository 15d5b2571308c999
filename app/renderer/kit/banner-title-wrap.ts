/** What a banner knows of its title: whether it wraps, and the width at which it last did. */
export type TitleWrap = {
  multiline: boolean;
  wrapWidth: number | null;
  title: string | null;
};

export const unmeasuredTitle: TitleWrap = { multiline: false, wrapWidth: null, title: null };

/**
 * Decides whether the title needs lines of its own. Once it has wrapped, the banner keeps that
 * layout until it gets wider: the layout itself gives the title other room, and would flip for ever.
 */
export function nextTitleWrap(
  known: TitleWrap,
  banner: { width: number; title: string; titleWraps: () => boolean },
): TitleWrap {
  if (banner.width === 0) return known;
  const wrapWidth = known.title === banner.title ? known.wrapWidth : null;
  if (wrapWidth !== null) {
    return banner.width <= wrapWidth + 1
      ? known
      : { multiline: false, wrapWidth: null, title: banner.title };
  }
  const multiline = banner.titleWraps();
  return { multiline, wrapWidth: multiline ? banner.width : null, title: banner.title };
}

/** Whether a text is taller than one line; odd computed values fall back to the interface's own. */
export function exceedsOneLine(height: number, style: { lineHeight: string; fontSize: string }) {
  const fontSize = Number.parseFloat(style.fontSize);
  const lineHeight = Number.parseFloat(style.lineHeight);
  const line = Number.isNaN(lineHeight)
    ? 1.5 * (Number.isNaN(fontSize) ? 13 : fontSize)
    : lineHeight;
  return height > line + 1;
}
