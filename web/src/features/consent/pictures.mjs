export const pictures = [{ name: "consent", address: "?window=sdk-consent", sizes: [[440, 360]] }];
