/** A company's logo from the icon set, in the colour of the surrounding text. */
export const DrawnMark = ({ drawing, size }: { drawing: string; size: number }) => (
  <span
    aria-hidden
    style={{ display: 'inline-flex', flex: 'none', fontSize: size }}
    // biome-ignore lint/security/noDangerouslySetInnerHtml: our own build put these files here.
    dangerouslySetInnerHTML={{ __html: drawing.replace(/<title>.*?<\/title>/, '') }}
  />
);
