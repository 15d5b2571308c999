/*
 * Checks that moving a configuration rewrites the old folder inside arguments, but not in a longer
 * folder name that starts the same way.
 */
import { expect, it } from 'vitest';
import type { PreviewConfig } from '../../../contract/previews';
import { adaptPreviewConfigToFolder } from './move-config-to-folder';

it.each([
  ['/shop', '/new'],
  ['--root=/shop/web', '--root=/new/web'],
  ['/shop-2/web', '/shop-2/web'],
])(
  'if a preview configuration is copied from /shop to /new, the command-line argument %s becomes %s',
  (word, expected) => {
    const recipe = { cwd: '/shop', command: 'node', args: [word] } as PreviewConfig;
    expect(adaptPreviewConfigToFolder(recipe, '/shop', '/new').args).toEqual([expected]);
    // In a replacement string, `$$` would become a single `$`, so a function supplies the expected
    // text literally.
    expect(adaptPreviewConfigToFolder(recipe, '/shop', '/a$$b').args).toEqual([
      expected.replace('/new', () => '/a$$b'),
    ]);
  },
);
