// Draws a picture as large as the tiles of files are on a sharp screen, beside the page's own thread.

const TILE = { width: 640, height: 400 };

onmessage = async ({ data }: MessageEvent<string>) => postMessage(await shrunk(data).catch(() => null));

/** Takes and gives the address of a picture, with all of its bytes in it. */
async function shrunk(address: string) {
    const text = atob(address.slice(address.indexOf(",") + 1));
    const bytes = new Uint8Array(text.length);
    for (let i = 0; i < text.length; i++) bytes[i] = text.charCodeAt(i);
    const picture = await createImageBitmap(new Blob([bytes]));
    const scale = Math.min(1, Math.max(TILE.width / picture.width, TILE.height / picture.height));
    const [width, height] = [Math.min(picture.width, TILE.width / scale), Math.min(picture.height, TILE.height / scale)];
    const canvas = new OffscreenCanvas(Math.round(width * scale), Math.round(height * scale));
    const context = canvas.getContext("2d")!;
    context.imageSmoothingQuality = "high";
    const [left, top] = [(picture.width - width) / 2, (picture.height - height) / 2];
    context.drawImage(picture, left, top, width, height, 0, 0, canvas.width, canvas.height);
    const reader = new FileReader();
    reader.readAsDataURL(await canvas.convertToBlob({ type: "image/webp", quality: 0.85 }));
    await new Promise((resolve) => (reader.onload = resolve));
    return reader.result;
}
