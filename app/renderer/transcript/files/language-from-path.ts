/** Endings that aren't the name of their language. */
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

/** The highlighter's name for a file's language; "text" and unknown ones stay without colours. */
export function languageFromPath(path: string): string {
  const name = path.slice(Math.max(path.lastIndexOf('/'), path.lastIndexOf('\\')) + 1);
  if (/^dockerfile/i.test(name)) return 'docker';
  const extension = name.includes('.') ? name.slice(name.lastIndexOf('.') + 1).toLowerCase() : '';
  return codeLanguageByExtension[extension] ?? (extension || 'text');
}
