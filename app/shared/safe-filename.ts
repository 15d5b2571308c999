/**
 * The types of files that may be opened directly, because opening them can't start a program. All other files are only
 * shown in the file manager.
 */
const SAFE_DEFAULT_OPEN_EXTENSIONS = ['docx', 'jpeg', 'jpg', 'md', 'pdf', 'png', 'txt'];

/** Extensions of programs. In the middle of a name, as in "report.exe.pdf", they suggest an attempt to deceive. */
const DANGEROUS_INNER_EXTENSION_NAMES = new Set(
  (
    'app appref-ms bat cmd com command cpl desktop dll exe gadget hta inf ins isp jar js jse lnk ' +
    'msh msi msp mst pif ps1 reg scf scr sct sh url vb vbe vbs ws wsc wsf wsh'
  ).split(' '),
);

// biome-ignore lint/suspicious/noControlCharactersInRegex: finds the control characters that a file name can't contain
const REFUSED_CHARACTERS = /[\u0000-\u001f\u007f<>:"|?*]/g;
const RESERVED_DEVICE_NAME = /^(?:con|prn|aux|nul|conin\$|conout\$|clock\$|(?:com|lpt)[1-9¹²³])$/i;

const lastPathSegment = (name: string) => name.split(/[/\\]/).at(-1) || 'file';
const isReserved = (name: string) =>
  RESERVED_DEVICE_NAME.test((name.split('.')[0] ?? '').replace(/[. ]+$/, ''));

/** Returns a name that is valid on every file system and can't lead to another folder. */
export function safeFilename(name: string): string {
  const cleaned = lastPathSegment(name)
    .replace(REFUSED_CHARACTERS, '_')
    .trim()
    .replace(/[. ]+$/, '');
  if (!cleaned) return 'file';
  return isReserved(cleaned) ? `_${cleaned}` : cleaned;
}

/**
 * Returns a valid file name, and whether the file can be opened directly. Other files may start a program, and are only
 * shown in the file manager.
 */
export function prepareOpenFilename(rawName: string): { name: string; opensByDefault: boolean } {
  const name = safeFilename(rawName);
  const extension = /[^.]\.([^.]+)$/.exec(name)?.[1] ?? '';
  const innerExtensions = name.split('.').slice(1, -1);
  const hasDangerousInnerExtension = innerExtensions.some((innerExtension) =>
    DANGEROUS_INNER_EXTENSION_NAMES.has(innerExtension.trim().toLowerCase()),
  );
  const hasSafeExtension = SAFE_DEFAULT_OPEN_EXTENSIONS.includes(extension.toLowerCase());
  const wasCorrected = name !== rawName;
  return { name, opensByDefault: hasSafeExtension && !hasDangerousInnerExtension && !wasCorrected };
}
