// The game shop and the add-on modules.

export interface ShopRow {
    app: string;
    slug: string;
    title: string;
    coverUrl: string | null;
    version: string;
    size: number;
    pricing: string;
    owned: boolean;
    /** The version of the build on this PC. */
    installed: string | null;
}

export interface ModuleView {
    id: string;
    name: string;
    description: string;
    icon: string;
    version: string;
    installed: string | null;
    update: boolean;
    size: number;
    compatible: boolean;
    needs: string[];
    elsewhere: boolean;
}
