/** Mail programs and web editors paste the HTML and not the picture beside it, so the HTML holds it as well. */
export const withPicture = <Html extends string | undefined>(html: Html, dataUrl?: string) =>
  html && dataUrl ? `${html}<img src="${dataUrl}" alt="">` : html;
