/*
 * Checks how links are reduced to the address of a pull request and matched against known ones.
 * The first tests cover addresses on any host and their aliases. The group for Vostrel Git adds
 * the rules for project paths and for the configured base address.
 */
import { describe, expect, it } from 'vitest';
import {
  canonicalPullRequestUrl,
  isManagedPullRequestUrl,
  matchConversationPullRequest,
  matchManagedPullRequestUrl,
} from './pull-request-url';
import { getVostrelGitBaseUrl } from './use-managed-forge-base';

// `04` fails because a number can't start with zero, and `/checks` because only the pages `files`
// and `commits` are accepted. The last link has no scheme and can't be parsed.
it.each([
  ['https://github.com/a/b/pull/4/files', 'https://github.com/a/b/pull/4'],
  ['https://git.example/a/b/pulls/4/', 'https://git.example/a/b/pulls/4'],
  ['https://github.com/a/b/pull/04', null],
  ['https://github.com/a/b/pull/4/checks', null],
  ['https://me@github.com/a/b/pull/4', null],
  ['ftp://github.com/a/b/pull/4', null],
  ['a/b/pull/4', null],
])("finds the pull request's address in the link %s: %s", (link, expected) => {
  expect(canonicalPullRequestUrl(link)).toBe(expected);
});

it('recognizes links to the main and the alternative addresses of a pull request, and no others', () => {
  const url = 'https://github.com/a/b/pull/4';
  // The alias itself points to a page of the pull request, so it has to be shortened before it can
  // equal the link.
  const aliases = new Map([[url, ['https://mirror.example/a/b/pull/4/files']]]);
  const match = (link: string) => matchConversationPullRequest(link, [url], aliases);
  expect(match(`${url}/commits`)).toBe(url);
  // The result is the main address, not the alias that the link used.
  expect(match('https://mirror.example/a/b/pull/4')).toBe(url);
  expect(match('https://other.example/a/b/pull/4')).toBeNull();
});

describe('a pull request in Vostrel Git', () => {
  const project = 'proj_ab0123456789';
  const base = 'https://git.example/root';
  const place = `/ab/${project}/pulls`;

  // The long number matches the pattern for digits but exceeds the largest safe integer. `proj_AB`
  // fails because an ID needs twelve lowercase hexadecimal digits.
  it.each([
    ['a link to one of its pages', `${base}${place}/7/files`, project, `${base}${place}/7`],
    ['a number that is too large', `${base}${place}/99999999999999999999`, project, null],
    ['another host', `https://evil.example/root${place}/7`, project, null],
    ['an invalid project ID', `${base}/AB/proj_AB/pulls/7`, 'proj_AB', null],
  ])('is found only through a valid link: %s', (_, link, projectId, expected) => {
    // The base address gets extra slashes here, which must not end up in the result.
    expect(matchManagedPullRequestUrl(link, projectId, `${base}//`)).toBe(expected);
  });

  // The same link is accepted without a base address and rejected with one, because its host can
  // be compared only then.
  it('is recognized by its path alone while the base address is unknown', () => {
    expect(isManagedPullRequestUrl(`https://any.example${place}/7`, project, null)).toBe(true);
    expect(isManagedPullRequestUrl(`https://any.example${place}/7`, project, base)).toBe(false);
  });

  // Only an HTTPS address without credentials or a query is accepted, and its trailing slashes are
  // removed. If the service is disabled, even a valid address gives null.
  it.each([
    ['https://git.example/root//', 'https://git.example/root'],
    ['http://git.example', null],
    ['https://a:b@git.example', null],
    ['https://git.example/?a', null],
    [null, null],
  ])('with the configured address %s has the base address %s', (push_base_url, expected) => {
    expect(getVostrelGitBaseUrl({ enabled: true, push_base_url })).toBe(expected);
    expect(getVostrelGitBaseUrl({ enabled: false, push_base_url })).toBeNull();
  });
});
