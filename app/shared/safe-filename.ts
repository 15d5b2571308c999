/** Of these nothing can run by itself; everything else is only shown in the file manager. */
const SAFE_DEFAULT_OPEN_EXTENSIONS = ['docx', 'jpeg', 'jpg', 'md', 'pdf', 'png', 'txt'];

/** Inside a name these are meant to be overlooked, as in "report.exe.pdf". */
const DANGEROUS_INNER_EXTENSION_NAMES = new Set(
  (
    'app appref-ms bat cmd com command cpl desktop dll exe gadget hta inf ins isp jar js jse lnk ' +
    'msh msi msp mst pif ps1 reg scf scr sct sh url vb vbe vbs ws wsc wsf wsh'
  ).split(' '),
);

// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what must not stay.
const REFUSED_CHARACTERS = /[\u0000-\u001f\u007f<>:"|?*]/g;
const RESERVED_DEVICE_NAME = /^(?:con|prn|aux|nul|conin\$|conout\$|clock\$|(?:com|lpt)[1-9¹²³])$/i;

const lastPiece = (name: string) => name.split(/[/\\]/).at(-1) || 'file';
const isReserved = (name: string) =>
  RESERVED_DEVICE_NAME.test((name.split('.')[0] ?? '').replace(/[. ]+$/, ''));

/** A name that every file system takes, without a way into another folder. */
export function safeFilename(name: string): string {
  const cleaned = lastPiece(name)
    .replace(REFUSED_CHARACTERS, '_')
    .trim()
    .replace(/[. ]+$/, '');
  if (!cleaned) return 'file';
  return isReserved(cleaned) ? `_${cleaned}` : cleaned;
}

/** The name for a copy that another program gets, and whether a program may open such a file at once. */
export function prepareOpenFilename(rawName: string): { name: string; opensByDefault: boolean } {
  const name = safeFilename(rawName);
  const innerExtensions = name.split('.').slice(1, -1);
  const [, extension = ''] = /[^.]\.([^.]+)$/.exec(name) ?? [];
  return {
    name,
    opensByDefault:
      // Whatever had to be mended was not an honest name.
      name === rawName &&
      !innerExtensions.some((inner) =>
        DANGEROUS_INNER_EXTENSION_NAMES.has(inner.trim().toLowerCase()),
      ) &&
      SAFE_DEFAULT_OPEN_EXTENSIONS.includes(extension.toLowerCase()),
  };
}
