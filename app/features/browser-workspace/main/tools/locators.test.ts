import { describe, expect, it } from 'vitest';
import {
  BrowserLocator,
  BrowserLocatorKind as Kind,
} from 'vostrel-sidecar-runtime/proto/generated/vostrel/tool_payloads/browser';
import { clampActionTimeout } from './action-time';
import { locatorSelector, strictLocatorError, validateLocator } from './locators';
import { urlMatchesPattern } from './url-pattern';

const locator = (fields: Partial<BrowserLocator>) =>
  BrowserLocator.fromPartial({ kind: Kind.BROWSER_LOCATOR_KIND_ROLE, value: 'button', ...fields });

describe('locators', () => {
  it.each<[Partial<BrowserLocator>, string]>([
    [{}, 'internal:role=button'],
    [{ name: 'Save' }, 'internal:role=button[name="Save"i]'],
    [{ name: 'Say "hi"', exact: true }, 'internal:role=button[name="Say \\"hi\\""s]'],
    [{ kind: Kind.BROWSER_LOCATOR_KIND_LABEL }, 'internal:label="button"i'],
    [{ kind: Kind.BROWSER_LOCATOR_KIND_TEXT, exact: true }, 'internal:text="button"s'],
    [{ kind: Kind.BROWSER_LOCATOR_KIND_PLACEHOLDER }, 'internal:attr=[placeholder="button"i]'],
    [{ kind: Kind.BROWSER_LOCATOR_KIND_TEST_ID }, 'internal:testid=[data-testid="button"s]'],
    [{ kind: Kind.BROWSER_LOCATOR_KIND_CSS }, 'css=button'],
    [{ kind: Kind.BROWSER_LOCATOR_KIND_PLAYWRIGHT, value: 'a >> nth=1' }, 'a >> nth=1'],
  ])('locatorSelector converts %j into %s', (fields, selector) => {
    expect(locatorSelector(locator(fields))).toBe(selector);
  });

  it('need an index if they match several elements', () => {
    expect(validateLocator(locator({ index: 1 }))).toBeNull();
    expect(validateLocator(undefined)?.message).toContain('supported locator kind');
    expect(validateLocator(locator({ value: ' ' }))?.message).toContain('non-empty value');
    expect(validateLocator(locator({ kind: 0 }))?.message).toContain('supported locator kind');
    for (const index of [1.5, -1]) {
      expect(validateLocator(locator({ index }))?.message).toContain('non-negative');
    }
    expect(strictLocatorError(locator({}), 3)?.message).toContain('matched 3 elements');
    expect(strictLocatorError(locator({ index: 2 }), 3)).toBeNull();
  });
});

describe('urlMatchesPattern', () => {
  const url = 'https://a.example/shop/list?page=2#top';
  it.each<[string, boolean]>([
    [url, true],
    ['https://a.example/shop', false],
    ['/shop/list', false],
    ['/shop/list?page=2#top', true],
    ['/shop/*', true],
    ['/*', false],
    ['/**', true],
    ['**/list?page=*', true],
    ['https://*/shop/**', true],
    ['https://*/list*', false],
    ['/sh.p/**', false],
  ])('compares the URL with %s: %s', (pattern, isMatch) => {
    expect(urlMatchesPattern(url, pattern)).toBe(isMatch);
  });

  it('doesn’t take long for complicated patterns', () => {
    const long = `https://a.example/${'a'.repeat(2000)}`;
    expect(urlMatchesPattern(long, `${'*a'.repeat(300)}b`)).toBe(false);
    expect(urlMatchesPattern('about blank', '/**')).toBe(false);
  });
});

it.each([
  [0, 5000],
  [-5, 5000],
  [Number.NaN, 5000],
  [50, 100],
  [1234.9, 1234],
  [40_000, 30_000],
])('clampActionTimeout changes %s ms to %s ms', (requested, expected) => {
  expect(clampActionTimeout(requested)).toBe(expected);
});
