import { expect, it } from 'vitest';
import { listedSections, settingsSections, shownSection } from './sections';

it('lists billing or the keys, and nothing that is not there yet', () => {
  const labels = (isBillingEnabled: boolean) =>
    listedSections(isBillingEnabled).map(({ label }) => label);
  expect(labels(true)).toContain('Billing');
  expect(labels(true)).not.toContain('Bring your own AI');
  expect(labels(false)).toContain('Bring your own AI');
  expect(labels(false)).not.toContain('Billing');
  const missing = settingsSections.filter(({ component }) => !component);
  for (const { label } of missing) expect(labels(true)).not.toContain(label);
});

it.each([
  ['billing', true, 'billing'],
  ['billing', false, 'account'],
  ['api-keys', true, 'api-keys'],
  ['api-keys', false, 'api-keys'],
  ['code-backup', true, 'code-backup'],
] as const)('shows for %s (with billing: %s) %s', (requested, isBillingEnabled, shown) => {
  expect(shownSection(requested, isBillingEnabled)).toBe(shown);
});
