import { describe, expect, it } from 'vitest';
import { normalizeSharedProjectRepositoryFullName } from './repository-name';

describe("a shared project's repository", () => {
  it('has a name that is safe in commands and paths', () => {
    expect(normalizeSharedProjectRepositoryFullName(' ada/my.Shop_1 ')).toEqual({
      owner: 'ada',
      repo: 'my.Shop_1',
      fullName: 'ada/my.Shop_1',
    });
  });

  it.each([
    'ada',
    'ada/',
    'ada/shop.git',
    'ada/..',
    '-ada/shop',
    'ada-/shop',
    `${'a'.repeat(40)}/shop`,
    'ada/shop/x',
    'ada/sh op',
    '--upload-pack=x/shop',
    7,
  ])('is not %j', (name) => {
    expect(normalizeSharedProjectRepositoryFullName(name)).toBeNull();
  });
});
