import { LibraryBig, MonitorPlay, RectangleVertical, UserRound } from "lucide-react";
import type { DigitalHumanProduct } from "./DigitalHumanProduct.ts";

const landscape = { width: 1920, height: 1080 };
const portrait = { width: 1080, height: 1920 };

/** What all products need to connect to their avatar. */
const connection = {
  configSchema: [
    { key: "shareCode", required: true },
    { key: "displayInstanceId", required: true },
    { key: "wakeWord" },
  ],
  defaultConfig: { shareCode: "", displayInstanceId: "", wakeWord: "" },
} as const;

/** In the order in which the user sees them. */
const products: readonly DigitalHumanProduct[] = [
  {
    id: "velmo",
    icon: UserRound,
    ...connection,
    localConfigFile: "velmo.txt",
    canvasAspectRatio: landscape,
    MainView: () => import("../screens/velmo/VelmoMainView.tsx"),
  },
  {
    id: "warroom",
    icon: MonitorPlay,
    ...connection,
    localConfigFile: "warroom.txt",
    canvasAspectRatio: landscape,
    MainView: () => import("../screens/warroom/WarRoomMainView.tsx"),
  },
  {
    id: "warroomPortrait",
    icon: RectangleVertical,
    ...connection,
    localConfigFile: "warroomPortrait.txt",
    canvasAspectRatio: portrait,
    MainView: () => import("../screens/warroomPortrait/PortraitMainView.tsx"),
  },
  {
    id: "knowledgeBase",
    icon: LibraryBig,
    ...connection,
    localConfigFile: "knowledgeBase.txt",
    canvasAspectRatio: landscape,
    MainView: () => import("../screens/knowledgeBase/KnowledgeBaseMainView.tsx"),
  },
];

export const getAllProducts = () => products;

export const getProduct = (id: string) => products.find((product) => product.id === id);
