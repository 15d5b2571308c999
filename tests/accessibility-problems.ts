import axe from 'axe-core';
import type { Page } from 'playwright-core';

/**
 * Waits until all visible animations have ended. While the theme changes, for example, texts have too little contrast,
 * which the accessibility check would report. Skips invisible elements, because their animations never end.
 */
const ANIMATIONS_ENDED = `Promise.allSettled(
  document.getAnimations()
    .filter(({ timeline, playState, effect }) =>
      timeline === document.timeline &&
      playState === 'running' &&
      effect.target.checkVisibility() &&
      effect.getComputedTiming().endTime < Infinity)
    .map(({ finished }) => finished),
)`;

async function brokenRules(page: Page, part: string): Promise<axe.Result[]> {
  if (!(await page.evaluate(`'axe' in globalThis`))) await page.evaluate(axe.source);
  // Only returns violations, because transferring all other results would take longer than the check itself.
  const look = () =>
    page.evaluate<axe.Result[]>(
      `${ANIMATIONS_ENDED}
        .then(() => axe.run(${part}, { resultTypes: ['violations'] }))
        .then(({ violations }) => violations)`,
    );
  const found = await look();
  // Checks again, because elements that were still fading in may have had too little contrast.
  return found.length > 0 ? look() : found;
}

/** Returns all serious accessibility problems in a part of the page. */
export async function findSeriousAccessibilityProblems(
  page: Page,
  part = 'body',
): Promise<string[]> {
  return (await brokenRules(page, JSON.stringify(part)))
    .filter(({ impact }) => impact === 'serious' || impact === 'critical')
    .flatMap(({ id, nodes }) =>
      nodes.map((node) => `${id}: ${node.html.slice(0, 160)} ${node.failureSummary}`),
    );
}

/** Returns all accessibility problems on the whole page, including minor ones. */
export const findAccessibilityProblems = async (page: Page): Promise<string[]> =>
  (await brokenRules(page, 'document')).flatMap(({ id, nodes }) =>
    nodes.map(({ html }) => `${id}: ${html}`),
  );
