/** Whether a banner's title has wrapped, and the banner's width at which that happened. */
export type BannerTitleLayout = {
  multiline: boolean;
  wrapWidth: number | null;
  title: string | null;
};

export const unmeasuredTitle: BannerTitleLayout = {
  multiline: false,
  wrapWidth: null,
  title: null,
};

/**
 * Decides whether the banner uses its layout for long titles. After a title has wrapped, the banner keeps this layout
 * until the banner becomes wider. Otherwise, it could switch back and forth forever, because each layout leaves a
 * different width for the title.
 */
export function chooseBannerTitleLayout(
  previousLayout: BannerTitleLayout,
  banner: { width: number; title: string; titleWraps: () => boolean },
): BannerTitleLayout {
  const { width, title } = banner;
  if (width === 0) return previousLayout;

  /** The banner's width at which this title last wrapped onto a second line, or null if it hasn't wrapped yet. */
  const wrapWidth = previousLayout.title === title ? previousLayout.wrapWidth : null;
  if (wrapWidth === null) {
    const multiline = banner.titleWraps();
    return { multiline, wrapWidth: multiline ? width : null, title };
  }
  const hasBecomeWider = width > wrapWidth + 1;
  return hasBecomeWider ? { multiline: false, wrapWidth: null, title } : previousLayout;
}

/** Returns whether a text is taller than one line. Uses default sizes if the computed ones aren't numbers. */
export function exceedsOneLine(height: number, style: { lineHeight: string; fontSize: string }) {
  const fontSize = Number.parseFloat(style.fontSize);
  const lineHeight = Number.parseFloat(style.lineHeight);
  const defaultLineHeight = 1.5 * (Number.isNaN(fontSize) ? 13 : fontSize);
  return height > (Number.isNaN(lineHeight) ? defaultLineHeight : lineHeight) + 1;
}
