import axe from 'axe-core';
import type { Page } from 'playwright-core';

/** What keeps people from using a part of the page. */
export async function seriousFindings(page: Page, part = 'body'): Promise<string[]> {
  const { violations } = await page.evaluate<axe.AxeResults>(`${axe.source}; axe.run('${part}')`);
  return violations
    .filter(({ impact }) => impact === 'serious' || impact === 'critical')
    .flatMap(({ id, nodes }) =>
      nodes.map((node) => `${id}: ${node.html.slice(0, 160)} ${node.failureSummary}`),
    );
}
