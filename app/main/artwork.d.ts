/** The build embeds imported PNG images into the script as data URLs. */
declare module '*.png' {
  const dataUrl: string;
  export default dataUrl;
}
