/** Windows opens a device under these names, whatever folder and extension stand around them. */
const DEVICE_NAME = /^(con|prn|aux|nul|conin\$|conout\$|(com|lpt)[\d¹²³]) *([.:]|$)/i;

export const isDeviceName = (name: string) => DEVICE_NAME.test(name);
