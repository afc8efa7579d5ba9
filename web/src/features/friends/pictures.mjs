const friends = (page) =>
    page
        .getByRole("navigation", { name: "Places" })
        .getByRole("button", { name: /Friends/ })
        .click();

export const pictures = ["", "empty", "loading", "offline", "huge"].map((state) => ({
    name: `friends${state && `-${state}`}`,
    address: state && `?demo=${state}`,
    show: friends,
}));
