import axe from 'axe-core';
import type { Page } from 'playwright-core';

/**
 * Half way from one theme to the other, texts have colours that nobody reads. What is out of sight
 * stays half way for ever.
 */
const AT_REST = `Promise.allSettled(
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
  // To hand over all that is well, too, would take longer than to look at the page.
  const look = () =>
    page.evaluate<axe.Result[]>(
      `${AT_REST}
        .then(() => axe.run(${part}, { resultTypes: ['violations'] }))
        .then(({ violations }) => violations)`,
    );
  const found = await look();
  // What arrived during the look may still have been fading in.
  return found.length > 0 ? look() : found;
}

/** What keeps people from using a part of the page. */
export async function seriousFindings(page: Page, part = 'body'): Promise<string[]> {
  return (await brokenRules(page, JSON.stringify(part)))
    .filter(({ impact }) => impact === 'serious' || impact === 'critical')
    .flatMap(({ id, nodes }) =>
      nodes.map((node) => `${id}: ${node.html.slice(0, 160)} ${node.failureSummary}`),
    );
}

/** Also what is no more than good form, on the whole page. */
export const allFindings = async (page: Page): Promise<string[]> =>
  (await brokenRules(page, 'document')).flatMap(({ id, nodes }) =>
    nodes.map(({ html }) => `${id}: ${html}`),
  );
