/** The extensions of photos, sounds, videos and archives, which can't be compressed further. */
const ENDINGS =
  'jpg jpeg png gif webp avif heic heif cr2 cr3 nef arw dng mp3 m4a aac ogg ogv opus flac mp4 m4v mov mkv webm avi zip gz bz2 xz zst 7z rar'.split(
    ' ',
  );

const isCompressed = new RegExp(`\\.(?:${ENDINGS.join('|')})$`, 'i');
export const isCompressedFile = (path: string): boolean => isCompressed.test(path);

const inBothCases = (ending: string) =>
  ending.replace(/[a-z]/g, (letter) => `[${letter}${letter.toUpperCase()}]`);

/**
 * Git attributes that turn off delta compression for compressed files, such as photos, because it takes long and saves
 * nothing.
 */
export const COMPRESSED_ATTRIBUTES = ENDINGS.map((ending) => `*.${inBothCases(ending)} -delta\n`);
