/*
 * Checks which settings sections are listed, shown and highlighted, with billing enabled and
 * without.
 */
import { expect, it } from 'vitest';
import {
  getHighlightedSection,
  getShownSection,
  getVisibleSettingsSections,
  settingsSections,
} from './sections';

it('lists “Billing” if billing is enabled, or else “Bring your own AI”, but never a section without content', () => {
  const labels = (isBillingEnabled: boolean) =>
    getVisibleSettingsSections(isBillingEnabled).map(({ label }) => label);
  expect(labels(true)).toContain('Billing');
  expect(labels(true)).not.toContain('Bring your own AI');
  expect(labels(false)).toContain('Bring your own AI');
  expect(labels(false)).not.toContain('Billing');
  const missing = settingsSections.filter(({ component }) => !component);
  for (const { label } of missing) expect(labels(true)).not.toContain(label);
});

// With billing enabled, `api-keys` can still be opened but isn't listed, so `leadsFrom` moves the
// highlight to `billing`.
it.each([
  ['billing', true, 'billing', 'billing'],
  ['billing', false, 'account', 'account'],
  ['api-keys', true, 'api-keys', 'billing'],
  ['api-keys', false, 'api-keys', 'api-keys'],
  ['code-backup', true, 'code-backup', 'code-backup'],
] as const)(
  'opening the settings section “%s” (billing enabled: %s) shows “%s” and highlights “%s” in the navigation',
  (requested, hasBilling, shown, row) => {
    expect(getShownSection(requested, hasBilling)).toBe(shown);
    // Takes `shown` instead of `requested`, as the settings page does: without billing, `billing`
    // has already become `account` at this point.
    expect(getHighlightedSection(shown, hasBilling)).toBe(row);
  },
);
