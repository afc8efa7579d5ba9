// Made by scripts/commands.mjs from the native side's tables of commands: change those, not this file.

import type {
    ActivityPage,
    ActivityState,
    AppState,
    Binding,
    BoundKey,
    BrowserShare,
    CallDrain,
    CallToast,
    ChatFile,
    ChatMessage,
    ChatPerson,
    ClipExport,
    ClipFolder,
    ClipRow,
    ClipToast,
    ConsentAsk,
    Conversation,
    DnaFriends,
    DnaMatch,
    DnaPicks,
    E2eStatus,
    EditorClip,
    Entry,
    EntryInput,
    EntryRow,
    ExportResult,
    FillCard,
    FriendPlaying,
    FriendsActivity,
    GameCard,
    GameDetail,
    GameDna,
    Gifs,
    GroupSync,
    Inbox,
    LauncherScan,
    LibraryGame,
    LibraryStatus,
    LinkFlow,
    LinkHostStatus,
    LinkPreview,
    MemberDna,
    MessageToast,
    ModuleView,
    NewClip,
    OpenedMessage,
    OverlayPanel,
    OverlaySettings,
    OverlayView,
    PairingCode,
    PeerSafety,
    PickedFile,
    PickedImage,
    PlayableResult,
    RatePrompt,
    RecorderSettings,
    RecorderState,
    RecoveryKey,
    RunningProgram,
    Settings,
    SettingsChange,
    ShareSource,
    ShareStarted,
    SharesView,
    ShopRow,
    ToOpen,
    TotpCode,
    VaultAudit,
    VaultStatus,
    VoiceShown,
} from "./records";
import type { ServiceAnswers } from "./records/service";

type ServiceAnswer<Name extends string> = Name extends keyof ServiceAnswers ? ServiceAnswers[Name] : unknown;

/** Each command with its arguments and its answer. */
export interface Commands {
    account_about: [{ bio: string; location?: string | null; pronouns?: string | null }, ServiceAnswer<"account_about">];
    account_device_revoke: [{ id: string }, ServiceAnswer<"account_device_revoke">];
    account_devices: [null, ServiceAnswer<"account_devices">];
    account_email_confirm: [{ code: string }, ServiceAnswer<"account_email_confirm">];
    account_email_request: [{ newEmail: string; password: string }, ServiceAnswer<"account_email_request">];
    account_libraries: [null, ServiceAnswer<"account_libraries">];
    account_password: [{ current: string; new: string }, ServiceAnswer<"account_password">];
    account_pick_avatar: [null, PickedImage | null];
    account_read: [null, ServiceAnswer<"account_read">];
    account_rename: [{ displayName: string }, ServiceAnswer<"account_rename">];
    account_session_revoke: [{ id: string }, ServiceAnswer<"account_session_revoke">];
    account_sessions: [null, ServiceAnswer<"account_sessions">];
    account_sessions_revoke_all: [null, ServiceAnswer<"account_sessions_revoke_all">];
    account_set_avatar: [{ token: string }, ServiceAnswer<"account_set_avatar">];
    activity_feed: [{ scope: string; page: number }, ActivityPage];
    activity_show: [{ key: string; on: boolean }, null];
    activity_state: [null, ActivityState];
    app_state: [null, AppState];
    call_answer: [{ callId: string; accept: boolean }, null];
    call_drain: [{ username: string }, CallDrain];
    call_ice: [null, ServiceAnswer<"call_ice">];
    call_is_active: [{ username: string }, boolean];
    call_open: [{ username: string; mode: string }, null];
    call_person: [{ username: string }, ChatPerson];
    call_record: [{ to: string; outcome: string; seconds: number; reference: string }, ChatMessage];
    call_set_active: [{ username: string; callId?: string | null }, null];
    call_signal: [{ to: string; callId: string; kind: string; payload?: string | null }, null];
    call_toast_payload: [null, CallToast | null];
    call_tone: [{ name: string }, null];
    chat_embedded: [{ username?: string | null }, null];
    chat_file_media: [{ id: string }, string];
    chat_file_preview: [{ id: string }, string];
    chat_file_save: [{ id: string; name: string }, string];
    chat_file_text: [{ id: string }, string];
    chat_open: [{ username: string }, null];
    chat_open_game: [{ slug: string; title: string }, null];
    chat_open_link: [{ url: string }, null];
    chat_open_person: [{ username: string }, null];
    chat_pick_files: [null, PickedFile[]];
    chat_upload: [{ token: string }, ChatFile];
    chat_upload_bytes: [{ data: string }, ChatFile];
    clip_toast_payload: [null, ClipToast | null];
    clips_add_folder: [null, boolean];
    clips_clip_now: [null, NewClip];
    clips_delete: [{ id: string }, null];
    clips_editor_open: [{ id: string }, EditorClip];
    clips_export: [{ id: string; request: ClipExport }, ExportResult];
    clips_favorite: [{ id: string; on: boolean }, null];
    clips_list: [null, ClipRow[]];
    clips_make_playable: [{ id: string }, PlayableResult];
    clips_open: [{ id: string }, null];
    clips_recorder_folder: [null, boolean];
    clips_recorder_install: [null, null];
    clips_recorder_reveal: [null, null];
    clips_recorder_settings: [{ settings: RecorderSettings }, null];
    clips_recorder_state: [null, RecorderState];
    clips_remove_folder: [{ id: string }, null];
    clips_reveal: [{ id: string }, null];
    clips_screenshot_now: [null, NewClip];
    clips_send: [{ id: string; to: string; note?: string | null }, ChatMessage];
    clips_set_source: [{ id: string; enabled: boolean }, null];
    clips_sources: [null, ClipFolder[]];
    clips_thumb: [{ id: string; size?: number | null }, string];
    clips_url: [{ id: string }, string];
    community_activity_set: [{ kind?: string | null }, null];
    community_add_emoji: [{ server: string; name: string; token: string }, ServiceAnswer<"community_add_emoji">];
    community_dnd_set: [{ on: boolean }, null];
    community_file_save: [{ id: string; name: string }, string];
    community_open: [{ server: string; channel: string }, null];
    community_open_link: [{ url: string }, null];
    community_pick_banner: [null, PickedImage | null];
    community_pick_files: [null, PickedFile[]];
    community_pick_picture: [null, PickedImage | null];
    community_pick_theme_image: [null, PickedImage | null];
    community_send_dm: [{ username: string; text: string; reference: string }, null];
    community_set_banner: [{ server: string; token: string }, null];
    community_set_picture: [{ server: string; token: string }, ServiceAnswer<"community_set_picture">];
    community_set_theme_image: [{ server: string; token: string }, null];
    community_take_invite: [{ keep?: boolean | null }, string | null];
    community_take_open: [{ keep?: boolean | null }, [string, string] | null];
    community_upload: [{ token: string; channel?: string | null }, ChatFile];
    community_upload_bytes: [{ data: string; channel?: string | null }, ChatFile];
    dna_friends: [null, DnaFriends];
    dna_mine: [null, MemberDna];
    dna_picks: [null, DnaPicks];
    e2e_confirm_recovery: [null, null];
    e2e_group_open: [{ channel: string; kind: string; items: ToOpen[] }, OpenedMessage[]];
    e2e_group_open_doc: [{ channel: string; items: ToOpen[] }, OpenedMessage[]];
    e2e_group_seal_doc: [{ channel: string; data: string }, string];
    e2e_group_seal_message: [{ channel: string; text: string; reference: string; files?: string[] | null; game?: string | null }, string];
    e2e_group_seal_text: [{ channel: string; kind: string; text: string }, string];
    e2e_group_sign: [{ channel: string; to: string; kind: string; payload: string }, string];
    e2e_group_sync: [{ channel: string }, GroupSync];
    e2e_group_verify: [{ channel: string; from: string; kind: string; wrapped: string }, string | null];
    e2e_peer: [{ username: string }, PeerSafety];
    e2e_peer_trust: [{ username: string; verified: boolean; acceptNew: boolean }, PeerSafety];
    e2e_recovery_key: [null, RecoveryKey];
    e2e_reset: [null, E2eStatus];
    e2e_restore: [{ key: string }, E2eStatus];
    e2e_status: [null, E2eStatus];
    epic_login: [null, null];
    friends_activity: [null, FriendsActivity];
    game_add_manual: [{ path: string; name: string }, null];
    game_detail: [{ slug?: string | null; key?: string | null }, GameDetail];
    game_dna: [{ slug: string }, GameDna];
    game_forget: [{ key: string }, null];
    game_set_earlier_hours: [{ key: string; hours: number }, null];
    gif_search: [{ query: string; language: string }, Gifs];
    keybinds_set: [{ bindings: Binding[] }, BoundKey[]];
    library_local: [null, LibraryGame[]];
    library_pexlo: [{ status?: LibraryStatus | null }, GameCard[]];
    library_rescan: [null, null];
    link_cancel: [null, null];
    link_devices: [null, ServiceAnswer<"link_devices">];
    link_disconnect: [null, null];
    link_install_controller: [null, null];
    link_install_encoder: [null, null];
    link_offer_seen: [null, null];
    link_phone_answer: [{ allow: boolean }, LinkFlow];
    link_phone_start: [null, LinkFlow];
    link_preview: [{ url: string }, LinkPreview | null];
    link_set_enabled: [{ on: boolean }, null];
    link_set_prefs: [{ auto?: boolean | null; quality?: string | null; pointer?: boolean | null; sound?: boolean | null }, null];
    link_set_source: [{ kind: string; app?: string | null; title?: string | null; n?: number | null }, null];
    link_show_phone: [null, null];
    link_show_tv: [{ id: string }, null];
    link_sources: [null, ShareSource[]];
    link_state: [null, LinkFlow];
    link_status: [null, LinkHostStatus];
    link_unlink: [{ id: string }, null];
    link_unlock_ask: [null, LinkFlow];
    link_unlock_start: [null, LinkFlow];
    message_inbox: [null, Inbox];
    message_read: [{ username: string }, null];
    message_request: [{ username: string; accept: boolean }, null];
    message_send: [{ to: string; body: string; reference: string; files?: string[] | null; game?: string | null; replyTo?: string | null }, ChatMessage];
    message_toast_payload: [null, MessageToast | null];
    message_toast_size: [{ height: number }, null];
    message_typing: [{ username: string }, null];
    messages_with: [{ username: string; before?: number | null }, Conversation];
    module_api: [{ module: string; method: string; path: string; body?: unknown | null }, ServiceAnswer<"module_api">];
    module_catalog: [null, ModuleView[]];
    module_install: [{ id: string }, null];
    module_installed: [null, ModuleView[]];
    module_remove: [{ id: string }, null];
    notification_read: [{ id: string }, null];
    notification_style_set: [{ seconds: number; left: boolean; overGames?: boolean | null }, null];
    notification_test: [{ kind: string }, null];
    notifications_list: [{ page: number }, ServiceAnswer<"notifications_list">];
    notifications_read_all: [null, null];
    notifications_unread: [null, ServiceAnswer<"notifications_unread">];
    onboarding_scan: [null, LauncherScan[]];
    open_on_pexlo: [{ path: string }, null];
    open_pairing_page: [null, null];
    overlay_close: [null, null];
    overlay_layout: [{ voice?: [number, number] | null; notes?: [number, number] | null; reset?: boolean | null }, OverlayView];
    overlay_panel: [null, OverlayPanel];
    overlay_settings: [null, OverlayView];
    overlay_settings_set: [{ settings: OverlaySettings }, OverlayView];
    overlay_voice: [{ voice?: VoiceShown | null }, null];
    overlay_voice_do: [{ action: string }, null];
    overlay_voice_state: [null, [OverlaySettings, VoiceShown | null]];
    pairing_cancel: [null, null];
    pairing_open: [null, PairingCode];
    person_dna_match: [{ username: string }, DnaMatch];
    person_follow: [{ username: string; on: boolean }, null];
    person_page: [{ username: string }, ServiceAnswer<"person_page">];
    play_game: [{ key: string }, null];
    premium_overview: [null, ServiceAnswer<"premium_overview">];
    programs_running: [null, RunningProgram[]];
    rate_game: [{ slug: string; value: number }, null];
    rate_prompt: [null, RatePrompt | null];
    rate_prompt_dismiss: [{ forever: boolean }, null];
    sdk_consent_answer: [{ allow: boolean }, null];
    sdk_consent_ask: [null, ConsentAsk | null];
    search_games: [{ query: string }, GameCard[]];
    set_status: [{ slug: string; status: LibraryStatus }, null];
    settings_set: [{ settings: SettingsChange }, Settings];
    share_browser: [{ browser: string; title: string }, BrowserShare];
    share_encoder: [{ encoded?: boolean | null; kbps?: number | null; high?: boolean | null; key?: boolean | null; follow?: boolean | null }, null];
    share_sources: [null, ShareSource[]];
    share_start: [{ id: string; quality: string; frames: string; withSound: boolean; sound: string; raw?: boolean | null; leaveVoiceOut?: boolean | null; encoded?: boolean | null }, ShareStarted];
    share_stop: [null, null];
    shop_claim: [{ app: string }, null];
    shop_folder: [null, string];
    shop_install: [{ app: string }, null];
    shop_installing: [null, string | null];
    shop_pick_folder: [null, string | null];
    shop_play: [{ app: string }, null];
    shop_rows: [null, ShopRow[]];
    shop_stop: [null, null];
    shop_take_link: [null, string | null];
    shop_uninstall: [{ app: string }, number];
    staff_admin: [{ method: string; path: string; body?: unknown | null }, ServiceAnswer<"staff_admin">];
    staff_api: [{ method: string; path: string; body?: unknown | null }, ServiceAnswer<"staff_api">];
    staff_lock: [null, null];
    staff_state: [null, ServiceAnswer<"staff_state">];
    staff_unlock: [{ pin: string }, ServiceAnswer<"staff_unlock">];
    stop_game: [{ key: string; force?: boolean | null }, null];
    take_open_request: [null, [string, string] | null];
    toast_payload: [null, FriendPlaying | null];
    unpair: [null, null];
    update_check: [null, null];
    update_install: [null, null];
    vault_audit: [null, VaultAudit];
    vault_change_password: [{ old: string; new: string }, null];
    vault_copy: [{ id: string; field: string }, null];
    vault_create: [{ password: string }, null];
    vault_delete: [{ id: string }, null];
    vault_export: [null, string];
    vault_fill_card: [null, FillCard | null];
    vault_fill_close: [null, null];
    vault_fill_get: [null, boolean];
    vault_fill_run: [{ id: string; submit: boolean }, null];
    vault_fill_set: [{ on: boolean }, null];
    vault_get: [{ id: string }, Entry];
    vault_import: [{ entries: EntryInput[] }, number];
    vault_list: [{ query: string }, EntryRow[]];
    vault_lock: [null, null];
    vault_phone_copy: [{ on: boolean }, null];
    vault_save: [{ entry: EntryInput }, string];
    vault_settings: [{ autoLockMinutes: number }, null];
    vault_share_accept: [{ id: string }, string];
    vault_share_forget: [{ id: string }, null];
    vault_share_send: [{ id: string; username: string; toName?: string | null }, null];
    vault_shares: [null, SharesView];
    vault_status: [null, VaultStatus];
    vault_totp: [{ id: string }, TotpCode];
    vault_unlock: [{ password: string }, null];
    vault_wipe: [null, null];
    window_control: [{ action: string }, null];
    window_keep_alive: [{ on: boolean }, null];
    window_show: [null, null];
}
