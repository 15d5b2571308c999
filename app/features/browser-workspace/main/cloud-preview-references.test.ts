import { expect, it } from 'vitest';
import {
  configureCloudPreviewResolver,
  isManagedCloudPreviewUrl,
  persistCloudPreviewReferences,
  registerCloudPreviewUrl,
  resolveCloudPreviewReference,
  subscribeToCloudPreviewOrigins,
} from './cloud-preview-references';

const REFERENCE = 'vostrel-preview://preview/c%201';
const toSavedValue = (text: unknown) => persistCloudPreviewReferences('', text);

it('resolveCloudPreviewReference replaces references and old addresses with the preview’s current address', async () => {
  await expect(resolveCloudPreviewReference(`${REFERENCE}/app`)).rejects.toThrow(
    'Cloud preview is reconnecting.',
  );
  const origins: string[] = [];
  registerCloudPreviewUrl('c 1', 'https://old.preview.dev/start');
  subscribeToCloudPreviewOrigins((origin) => origins.push(origin));
  registerCloudPreviewUrl('c 1', 'https://old.preview.dev');
  expect(origins).toEqual(['https://old.preview.dev']);

  configureCloudPreviewResolver(async (id) => `https://new.preview.dev/${id.length}`);
  for (const [address, currentUrl] of [
    ['https://old.preview.dev/app?x=1#top', 'https://new.preview.dev/app?x=1#top'],
    [`${REFERENCE}/app?x=1#top`, 'https://new.preview.dev/app?x=1#top'],
    [REFERENCE, 'https://new.preview.dev/'],
    [
      'https://login.dev/?return=https://old.preview.dev/',
      'https://login.dev/?return=https://old.preview.dev/',
    ],
    ['https://old.preview.dev:8080/', 'https://old.preview.dev:8080/'],
  ] as const) {
    expect(await resolveCloudPreviewReference(address)).toBe(currentUrl);
  }
});

it.each([
  ['https://old.preview.dev/app?x=1', `${REFERENCE}/app?x=1`],
  ['Open https://old.preview.dev. Then wait', `Open ${REFERENCE}. Then wait`],
  ['https://old.preview.dev.example.com/', 'https://old.preview.dev.example.com/'],
  ['https://old.preview.dev:8080/', 'https://old.preview.dev:8080/'],
  ['https://old.preview.dev@example.com/', 'https://old.preview.dev@example.com/'],
  [7, 7],
])(
  'persistCloudPreviewReferences replaces only the temporary URLs of cloud previews: %j becomes %j',
  (value, expected) => {
    expect(toSavedValue(value)).toBe(expected);
  },
);

it.each([
  ['wss://old.preview.dev/socket', true],
  ['ws://old.preview.dev/socket', false],
  ['http://old.preview.dev/', false],
  ['no address', false],
])('isManagedCloudPreviewUrl(%j) returns %s', (url, expected) => {
  expect(isManagedCloudPreviewUrl(url)).toBe(expected);
});

it.each(['http://a.dev', 'https://me:secret@a.dev', 'nothing'])(
  'registerCloudPreviewUrl refuses the address %s',
  (url) => {
    expect(() => registerCloudPreviewUrl('c', url)).toThrow();
    expect(isManagedCloudPreviewUrl('https://a.dev')).toBe(false);
  },
);
