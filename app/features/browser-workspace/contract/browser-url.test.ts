/*
 * Runs tables of typed addresses through both URL validators and compares each result with one
 * expected string. That string is either the normalized address or an error code. The first table
 * covers completing what users leave out, the second the stricter rules for loopback addresses.
 */
import { describe, expect, it } from 'vitest';
import { normalizeAndValidateBrowserUrl, normalizeAndValidateLoopbackUrl } from './browser-url';

/**
 * `??` keeps the empty address of a blank tab, which `||` would also keep apart from errors only
 * by chance.
 */
const getUrlOrErrorCode = ({ url, error }: { url?: string; error?: { code: string } }) =>
  error?.code ?? url;

describe('normalizeAndValidateBrowserUrl', () => {
  // "65536" is completed as a port, but `URL` rejects ports above 65535. "localhost:abc" has no
  // numeric port, so "localhost:" is read as a scheme.
  it.each([
    ['', ''],
    [' \n', ''],
    [' 3000 ', 'http://localhost:3000/'],
    ['3000/app?x=1', 'http://localhost:3000/app?x=1'],
    ['65536', 'invalid_url'],
    ['localhost', 'http://localhost/'],
    ['LocalHost:5173', 'http://localhost:5173/'],
    ['app.localhost:3000/x', 'http://app.localhost:3000/x'],
    ['127.0.0.1:8000', 'http://127.0.0.1:8000/'],
    ['0.0.0.0:8000', 'http://0.0.0.0:8000/'],
    ['[::1]:3000', 'http://[::1]:3000/'],
    ['192.168.1.5:3000', 'https://192.168.1.5:3000/'],
    ['example.com', 'https://example.com/'],
    ['example.com:8080/x', 'https://example.com:8080/x'],
    ['localhost.example.com:81', 'https://localhost.example.com:81/'],
    ['HTTP://LOCALHOST:3000', 'http://localhost:3000/'],
    ['about:blank', 'unsupported_scheme'],
    ['file:///tmp/a', 'unsupported_scheme'],
    ['javascript:alert(1)', 'unsupported_scheme'],
    ['localhost:abc', 'unsupported_scheme'],
    ['two words', 'invalid_url'],
  ])('turns %j into %s', (typed, expected) => {
    expect(getUrlOrErrorCode(normalizeAndValidateBrowserUrl(typed))).toBe(expected);
  });
});

describe('normalizeAndValidateLoopbackUrl', () => {
  it.each([
    ['', 'invalid_url'],
    ['http://[::1]:3000', 'http://[::1]:3000/'],
    ['http://foo.localhost', 'http://foo.localhost/'],
    ['http://127.1', 'http://127.0.0.1/'],
    ['localhost:3000', 'unsupported_scheme'],
    ['http://0.0.0.0:3000', 'non_loopback_host'],
    ['http://192.168.1.5:3000', 'non_loopback_host'],
    ['http://localhost.example.com', 'non_loopback_host'],
  ])('returns the address or error code for %j: %s', (address, expected) => {
    expect(getUrlOrErrorCode(normalizeAndValidateLoopbackUrl(address))).toBe(expected);
  });
});
