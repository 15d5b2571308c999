/*
 * Checks which spellings of a remote address lead to a GitHub repository, and which give null.
 */
import { expect, it } from 'vitest';
import { parseGitHubRepositoryFullName } from './github-repository-name';

it.each([
  ['git@github.com:Ada/Shop.git', 'Ada/Shop'],
  ['GIT@GitHub.com:Ada/Shop', 'Ada/Shop'],
  [' https://GITHUB.com/ada/shop.git\n', 'ada/shop'],
  ['ssh://git@github.com:22/ada/shop/', 'ada/shop'],
  ['https://github.com/ada/shop.GIT', 'ada/shop.GIT'],
  ['https://ada@github.com/ada/shop.git/', 'ada/shop'],
  ['http://github.com/ada/shop', 'ada/shop'],
  ['github.com:/ada/shop.git', 'ada/shop'],
  ['https://github.com:444/ada/shop', null],
  ['file://github.com/ada/shop', null],
  ['gh:ada/shop.git', null],
  ['https://github.com/ada/shop/tree', null],
  ['git@github.com:ada/shop/tree', null],
  ['https://github.com.example/ada/shop', null],
  ['git@git.example:ada/shop', null],
  ['/srv/shop.git', null],
])('parseGitHubRepositoryFullName converts the address "%s" to %s', (remote, fullName) => {
  expect(parseGitHubRepositoryFullName(remote)).toBe(fullName);
});
