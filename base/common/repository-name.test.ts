import { describe, expect, it } from 'vitest';
import { normalizeSharedProjectRepositoryFullName } from './repository-name';

describe('normalizeSharedProjectRepositoryFullName', () => {
  it('returns the owner and the name of a repository', () => {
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
  ])("returns null for %j, which isn't safe in commands and paths", (name) => {
    expect(normalizeSharedProjectRepositoryFullName(name)).toBeNull();
  });
});
