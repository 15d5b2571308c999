/** Maps file extensions to languages, where the two differ. */
const codeLanguageByExtension: Record<string, string> = {
  sh: 'bash',
  zsh: 'bash',
  h: 'c',
  cc: 'cpp',
  hpp: 'cpp',
  cs: 'csharp',
  html: 'markup',
  svg: 'markup',
  xml: 'markup',
  js: 'javascript',
  mjs: 'javascript',
  kt: 'kotlin',
  md: 'markdown',
  mdx: 'markdown',
  py: 'python',
  rb: 'ruby',
  rs: 'rust',
  ts: 'typescript',
  txt: 'text',
  yml: 'yaml',
};

/**
 * Returns the name that the syntax highlighter uses for a file's language. "text" and unknown languages aren't
 * highlighted.
 */
export function languageFromPath(path: string): string {
  const name = path.slice(Math.max(path.lastIndexOf('/'), path.lastIndexOf('\\')) + 1);
  if (/^dockerfile/i.test(name)) return 'docker';
  const extension = name.includes('.') ? name.slice(name.lastIndexOf('.') + 1).toLowerCase() : '';
  return codeLanguageByExtension[extension] ?? (extension || 'text');
}
